/** What the product's website holds for outside agents. */
export const agentDocs = (website: string) => ({
  documentation: `${website}/docs/agent/`,
  guide: `${website}/docs/agent/guide.md`,
  icon: `${website}/docs/agent/icon.png`,
})
