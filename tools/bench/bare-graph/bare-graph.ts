import { SelectionMode, VueFlow, useVueFlow } from '@vue-flow/core'
import '@vue-flow/core/dist/style.css'
import '@vue-flow/core/dist/theme-default.css'
import { createApp, defineComponent, h, nextTick } from 'vue'
import { benchCanvas } from './bench-canvas.ts'

/** The canvas of the benchmark as the library draws it by itself, with empty nodes. */
const BareGraph = defineComponent(() => {
  const graph = useVueFlow('bare')
  const { nodes, edges, viewport } = benchCanvas(Number(new URLSearchParams(location.search).get('nodes')))
  graph.onInit(async () => {
    performance.mark('open')
    graph.setNodes(nodes.map(({ id, position }) => ({ id, position, label: id })))
    graph.setEdges(edges.map(({ id, source, target }) => ({ id, source, target, type: 'simple-bezier' })))
    await graph.setViewport(viewport)
    await nextTick()
    document.documentElement.dataset.canvasReady = 'true'
  })
  return () =>
    h(VueFlow, {
      id: 'bare',
      minZoom: 0.1,
      maxZoom: 8,
      panOnScroll: true,
      panOnDrag: [1],
      selectionKeyCode: true,
      selectionMode: SelectionMode.Partial,
    })
})

createApp(BareGraph).mount('#root')
