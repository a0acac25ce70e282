/** What node frames and edges are drawn with. */
export { Handle as GraphPort, Position as GraphSide, getSimpleBezierPath } from '@vue-flow/core'
