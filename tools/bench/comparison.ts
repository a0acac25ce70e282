/** Each compares our way with the bare one, both measured in this run. */
export type Comparison = { name: string; unit: string; ours: number; bare: number; goal: string }
