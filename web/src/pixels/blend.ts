import type { Mask } from './mask'

/**
 * Puts an edited picture in the place of its source where the mask is white; with `isLaidOver` the source shows where the
 * edited one is see-through. RGBA pixels; changes those of the source, because a second copy of a large picture costs a
 * hundred megabytes.
 */
export function blendThroughMask(
  source: Uint8ClampedArray,
  edited: Uint8ClampedArray,
  { data }: Mask,
  isLaidOver = false,
): void {
  if (source.length !== edited.length || source.length !== data.length * 4) {
    throw new Error('编辑结果与原图尺寸不一致')
  }
  for (let i = 0; i < data.length; i++) {
    if (data[i] === 0) continue
    const at = i * 4
    const share = data[i] / 255
    const over = (edited[at + 3] / 255) * share
    const under = (source[at + 3] / 255) * (1 - (isLaidOver ? over : share))
    const alpha = over + under
    for (let channel = at; channel < at + 3; channel++) {
      const colour = edited[channel] * over + source[channel] * under
      source[channel] = alpha === 0 ? 0 : Math.round(colour / alpha)
    }
    source[at + 3] = Math.round(alpha * 255)
  }
}
