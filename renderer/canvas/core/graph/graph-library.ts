/** All of the library, for plug-ins. Our own code takes what the other files of this folder give. */
export * as graphView from '@vue-flow/core'
