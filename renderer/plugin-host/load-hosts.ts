/** Offers `quorvexRichTextHost`. For a script whose text names it, before that runs. */
export const loadRichTextHost = async () => void (await import('./rich-text-host.ts'))

/** The page's own framework and all of its widget kit, with the kit's styles: far more than the page itself needs. */
export const loadPluginLibraries = async () => (await import('./plugin-libraries.ts')).pluginLibraries
