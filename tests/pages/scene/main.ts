import * as engine from '#renderer/scene-engine/complete'
import * as three from 'three'
Object.assign(window, { engine, three })
