import type { WheelTurn } from '../model/geometry/view'

/**
 * How far the wheel was turned. Browsers tell a pinch on a touchpad as a wheel with Ctrl held and a tenth of the way; a
 * mouse wheel turns in steps of 100. In the desktop window a step may be half of that, and a pinch is what the window
 * itself tells the page.
 */
export function turnOf({ ctrlKey, deltaY, deltaMode, isTrusted }: WheelEvent): WheelTurn {
  const isPinch = ctrlKey && (window.lumetraShell ? !isTrusted : Math.abs(deltaY) < 100)
  return { deltaY: isPinch ? deltaY * 10 : deltaY, deltaMode }
}
