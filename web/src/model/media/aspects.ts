/** Shapes that pictures are cropped to and made in. */
export interface Ratio {
  id: string
  label: string
  /** Width by height. */
  value: number
}

const ofNumbers = (width: number, height: number): Ratio => {
  const id = `${width}:${height}`
  return { id, label: id, value: width / height }
}

export const ratios: readonly Ratio[] = [
  ofNumbers(1, 1),
  ofNumbers(4, 3),
  ofNumbers(3, 2),
  ofNumbers(5, 4),
  ofNumbers(16, 9),
  ofNumbers(16, 10),
  ofNumbers(2, 1),
  ofNumbers(21, 9),
  { id: '1:1.414', label: 'A 系列', value: 1 / Math.SQRT2 },
  { id: '1.618:1', label: '黄金比例', value: (1 + Math.sqrt(5)) / 2 },
]

export interface AspectOption {
  value: string
  label: string
  group?: string
}

const flipped = (id: string) => id.split(':').reverse().join(':')

/** The shapes a node offers for what it makes: every ratio lying and standing. */
export const aspectOptions: readonly AspectOption[] = [
  { value: 'auto', label: '自动' },
  ...ratios.flatMap(({ id, label, value }) => {
    if (value === 1) return [{ value: id, label }]
    const [lying, standing] = value > 1 ? [id, flipped(id)] : [flipped(id), id]
    const option = (aspect: string, group: string) => ({
      value: aspect,
      label: `${label} · ${group}`,
      group,
    })
    return [option(lying, '横版'), option(standing, '竖版')]
  }),
]
