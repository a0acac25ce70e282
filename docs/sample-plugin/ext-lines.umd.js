/*! quorvexExt:{"id":"ext-lines","displayName":"Lines","version":"1.0.0","resourceKind":"file","extensions":["csv"],"text":true,"configRules":[{"type":"switch","field":"numbered","title":"Numbered","value":false}]} */
{
  // Read as the script runs, so the page must have set the host object before.
  const { framework, widgetKit } = globalThis.quorvexExtHost
  const { h } = framework
  const button = (name, onClick) => h(widgetKit.ElButton, { onClick }, () => name)

  /** Shows the lines of a file as a list. */
  const view = {
    props: ['context'],
    render({ context }) {
      const { numbered } = context.config
      // Empty lines are dropped here, and Sort writes back what is left: "b\n\na\n" is shown as b
      // and a, and saved as "a\nb".
      const lines = context.text.split('\n').filter(Boolean)
      return h('div', { class: 'lines', style: 'padding: 1rem' }, [
        h('div', { style: 'display: flex; gap: 0.5rem' }, [
          button('Numbers', () => context.saveConfig({ numbered: !numbered })),
          button('Sort', () => context.updateText(lines.toSorted().join('\n'))),
        ]),
        h(
          numbered ? 'ol' : 'ul',
          lines.map(line => h('li', line)),
        ),
      ])
    },
  }

  // Entered under its id in an object that must already exist; these fields repeat those of the
  // header comment, so change both together.
  globalThis.quorvexExts['ext-lines'] = {
    id: 'ext-lines',
    displayName: 'Lines',
    resourceKind: 'file',
    extensions: ['csv'],
    text: true,
    load: () => ({ default: view }),
  }
}
