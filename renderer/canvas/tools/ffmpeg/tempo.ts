import { failure } from '#contracts/errors'

export const SPEEDS = { min: 0.1, max: 4 }

const isValidSpeed = (speed: number) => speed >= SPEEDS.min && speed <= SPEEDS.max

/** Filters that change a sound's speed and keep its pitch. One of them only goes from half to double. */
export function atempoChain(speed: number, refusal = '视频速度须在 0.1 至 4 倍之间') {
  if (!isValidSpeed(speed)) throw failure(refusal)
  const factors: number[] = []
  let rest = speed
  for (; rest < 0.5; rest /= 0.5) factors.push(0.5)
  for (; rest > 2; rest /= 2) factors.push(2)
  return [...factors, rest].map(factor => `atempo=${factor}`)
}
