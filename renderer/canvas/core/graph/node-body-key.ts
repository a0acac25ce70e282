import type { Component, InjectionKey } from 'vue'

export const nodeBodyKey: InjectionKey<Component> = Symbol('node body')
