/** Names that files get from programs: "image 12ab", "ref_03", an id. They tell a reader nothing. */
export const isPlaceholderLabel = (label: string) =>
  /^(|[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}|((reference|ref|image|img|pic|photo|video|vid|audio|asset|file|media)[\s._-]*)+[\da-f]{1,12})$/i.test(
    label.trim(),
  )

/** Whether a name begins with an id. Older canvases named nodes so, and so are files that nobody has named. */
export const isNamedById = (name: string) => /^[\da-f]{8}-[\da-f]{4}-/i.test(name)
