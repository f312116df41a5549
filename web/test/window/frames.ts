/** Runs in the page: the times between frames, in milliseconds, while the canvas is panned or zoomed. */
export async function frameTimes(gesture: 'pan' | 'zoom', frames: number): Promise<number[]> {
  const nextFrame = () => new Promise<number>(resolve => requestAnimationFrame(resolve))
  const stage = document.querySelector('.stage') as HTMLElement
  const middle = { clientX: window.innerWidth / 2, clientY: window.innerHeight / 2 }
  const send = (event: Event) => stage.dispatchEvent(event)
  const drag = (type: string, way: number) => {
    const place = { clientX: middle.clientX + way * 12, clientY: middle.clientY + way * 6 }
    const mouse = { bubbles: true, pointerId: 1, pointerType: 'mouse', button: 1, buttons: 4 }
    send(new PointerEvent(type, { ...mouse, ...place }))
  }

  const times: number[] = []
  if (gesture === 'pan') drag('pointerdown', 0)
  let before = await nextFrame()
  for (let frame = 0; frame < frames; frame += 1) {
    const isBack = frame % 60 >= 30
    if (gesture === 'pan') drag('pointermove', isBack ? 60 - (frame % 60) : frame % 60)
    else {
      const deltaY = isBack ? -25 : 25
      send(new WheelEvent('wheel', { bubbles: true, cancelable: true, deltaY, ...middle }))
    }
    const now = await nextFrame()
    times.push(now - before)
    before = now
  }
  if (gesture === 'pan') drag('pointerup', 0)
  return times
}
