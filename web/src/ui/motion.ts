/** All motion constants of the page. Durations in seconds, distances in pixels. */
export const motion = {
  press: 0.07,
  fast: 0.12,
  menu: 0.15,
  exit: 0.1,
  view: 0.21,
  panel: 0.23,
  feedback: 0.28,
  /** A dialog grows out of the control that opened it, and back into it. */
  dialogOpen: 0.32,
  dialogClose: 0.16,
  release: 0.22,
  settle: 0.2,
  /** How long a cut lights up the timeline. */
  flash: 0.24,
  /** How long a message of success stays before it leaves by itself. */
  success: 6,
  spring: { stiffness: 620, damping: 38, mass: 0.65 },
  pressScale: 0.975,
  reboundScale: 1.01,
  hoverScale: 1.012,
  slide: 4,
  /** How much of the way to the pointer the hover light covers in a second, and its diameter. */
  lightRate: 26,
  lightSize: 240,
  maxFeedback: 12,
  maxAnimatedItems: 80,
  easing: 'cubic-bezier(0.2, 0.75, 0.25, 1)',
  dialogEasing: 'cubic-bezier(0.2, 0.85, 0.2, 1)',
  settleEasing: 'cubic-bezier(0.2, 0.8, 0.2, 1)',
} as const

const reduced = () => window.matchMedia('(prefers-reduced-motion: reduce)')

/** False when the user prefers reduced motion: then nothing moves and every duration is 0. */
export function motionAllowed(): boolean {
  return !reduced().matches
}

/**
 * Runs an animation; resolves when it has ended, at once without motion. With `hold` the last frame stays
 * until the animation is cancelled: for elements that are taken away afterwards.
 */
export async function animate(
  element: Element,
  frames: Keyframe[],
  seconds: number,
  { easing = motion.easing as string, hold = false } = {},
): Promise<void> {
  if (!motionAllowed()) return
  const options = { duration: seconds * 1000, easing, fill: hold ? 'forwards' : 'none' } as const
  // A cancelled animation rejects; whoever cancelled it goes on.
  await element.animate(frames, options).finished.catch(() => undefined)
}

/** Hands the constants that style sheets need to them, and keeps them at 0 while motion is reduced. */
export function followMotionPreference(): void {
  const apply = () => {
    const { style } = document.documentElement
    for (const name of ['fast', 'menu', 'view'] as const) {
      style.setProperty(`--motion-${name}`, `${motionAllowed() ? motion[name] : 0}s`)
    }
    style.setProperty('--motion-easing', motion.easing)
    style.setProperty('--light-size', `${motion.lightSize}px`)
  }
  apply()
  reduced().addEventListener('change', apply)
}
