import { afterEach, expect, test, vi } from 'vitest'
import { wheelFactor } from '../model/geometry/view'
import { turnOf } from './wheel'

afterEach(() => vi.unstubAllGlobals())

const notch = { deltaY: -55, ctrlKey: true, isTrusted: true }
const pinch = { deltaY: -69.3, ctrlKey: true, isTrusted: false }

test.each([
  ['a browser', 'a notch with Ctrl held', { ...notch, deltaY: -120 }, 1.13],
  ['a browser', 'fingers that part to twice their distance', { ...pinch, isTrusted: true }, 2],
  ['the desktop window', 'a notch with Ctrl held', notch, 1.06],
  ['the desktop window', 'fingers that part to twice their distance', pinch, 2],
  ['the desktop window', 'fingers that part all at once', { ...pinch, deltaY: -110 }, 3],
])('in %s: %s', (place, _, event, growth) => {
  vi.stubGlobal('window', { lumetraShell: place === 'a browser' ? undefined : {} })
  expect(wheelFactor(turnOf({ ...event, deltaMode: 0 } as WheelEvent))).toBeCloseTo(growth, 1)
})
