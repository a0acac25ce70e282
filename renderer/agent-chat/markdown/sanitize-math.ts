import createPurifier from 'dompurify'

const words = (text: string) => text.trim().split(/\s+/)

const FORBID_TAGS = words(`
  a img image iframe object embed script style link foreignobject use animate animatemotion animatetransform set
  annotation-xml form input button textarea select video audio source track picture base meta`)
const FORBID_ATTR = words('href src xlink:href srcset action formaction poster background')

/** What formulas are laid out with. */
const KEPT_STYLES = words(`
  background-color border-bottom-width border-color border-right-style border-right-width border-top-width
  border-style border-width bottom color height left margin margin-left margin-right margin-top min-width
  padding-left position text-shadow top width vertical-align`)

/** One of our own: a hook on the shared one would change what others clean. */
const purifier = createPurifier()
purifier.addHook('uponSanitizeAttribute', (_, attribute) => {
  if (attribute.attrName !== 'style') return
  attribute.attrValue = keptStyle(attribute.attrValue)
  if (!attribute.attrValue) attribute.keepAttr = false
})

/** A drawn formula without anything that leads somewhere, loads something or leaves its place. */
export const sanitizeMath = (html: string) =>
  purifier.sanitize(html, {
    USE_PROFILES: { html: true, svg: true, mathMl: true },
    ADD_TAGS: ['semantics', 'annotation'],
    FORBID_TAGS,
    FORBID_ATTR,
    ALLOW_DATA_ATTR: false,
    SANITIZE_NAMED_PROPS: true,
    RETURN_DOM_FRAGMENT: true,
  })

function keptStyle(text: string) {
  const { style } = document.createElement('span')
  style.cssText = text
  if (!['relative', 'absolute'].includes(style.position)) style.position = ''
  return KEPT_STYLES.filter(name => style.getPropertyValue(name))
    .map(name => `${name}:${style.getPropertyValue(name)}`)
    .join(';')
}
