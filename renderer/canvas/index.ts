export { default as CanvasApp } from './app/canvas-app.vue'
