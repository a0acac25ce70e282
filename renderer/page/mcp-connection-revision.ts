import { ref } from 'vue'

/** Rises whenever the canvas's line to outside agents comes up or goes down. */
export const mcpConnectionRevision = ref(0)
