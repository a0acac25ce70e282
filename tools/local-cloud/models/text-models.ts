/** The text models as the configuration lists them. */
export const textModels = [
  textModel('gpt-6.1-sol', 'GPT 6.1 Sol', ['low', 'medium', 'high', 'xhigh', 'max'], 1_050_000, 128_000),
  textModel('grok-4.7', 'Grok 4.7', ['low', 'medium', 'high', 'xhigh'], 500_000),
  textModel('deepseek-flash', 'DeepSeek V4.1 Flash', ['low', 'high', 'max'], 1_000_000, 384_000),
]

/**
 * A model without maxOutputTokens, such as grok-4.7, carries it as undefined, which JSON leaves
 * out. Each model is set to 'high', so a list of efforts without that word would lack the model's
 * own setting.
 */
function textModel(
  id: string,
  label: string,
  reasoningEfforts: string[],
  contextWindow: number,
  maxOutputTokens?: number,
) {
  return {
    id,
    label,
    protocol: 'openai-responses' as const,
    input: ['text', 'image'],
    contextWindow,
    maxOutputTokens,
    configured: true,
    paused: false,
    note: '',
    reasoning: true,
    reasoningEffort: 'high',
    reasoningEfforts,
  }
}
