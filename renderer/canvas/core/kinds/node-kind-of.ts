const KINDS: Record<string, string> = {
  'remote-textNode': 'text',
  'remote-imageNode': 'image',
  'remote-imageGenerationNode': 'image',
  'remote-videoNode': 'video',
  'remote-videoGenerationNode': 'video',
  'remote-clipEditNode': 'video',
  'remote-audioNode': 'audio',
  'remote-director3dNode': 'director',
  'remote-storyboardNode': 'storyboard',
  canvasGroup: 'group',
}

/** What nodes of a type are to whoever looks for one: a picture is a picture, however it was made. */
export const nodeKindOf = (type = '') => (Object.hasOwn(KINDS, type) ? KINDS[type]! : type || 'other')
