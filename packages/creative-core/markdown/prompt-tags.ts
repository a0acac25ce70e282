/** Prompts have tags of their own, such as <lora:film:0.8>. As addresses, they would lead nowhere, and lose their brackets. */
export const PROMPT_TAG = /^<(?!(?:https?|ftp|mailto|tel|sms):)[\w+.-]+:[^<>\s]*>/i
