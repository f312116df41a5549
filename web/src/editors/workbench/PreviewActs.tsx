import type { ReactNode } from 'react'
import { Button, type ButtonKind } from '../../ui/Button'
import type { Actions } from '../../ui/use-actions'
import type { Preview } from './use-preview'

interface Props {
  preview: Preview
  /** Orders a new result, which is paid again. */
  orderButton: (label: string, kind: ButtonKind) => ReactNode
  actions: Actions
  onDone: () => void
}

/** What can be done while an order or its result waits on the node. */
export function PreviewActs({ preview, orderButton, actions: { busy, run }, onDone }: Props) {
  if (preview.progress) {
    // A button of its own: a space that is held down on it must not order anew when the result arrives.
    return (
      <Button key="stop" kind="outline" onClick={preview.stop}>
        停止等待
      </Button>
    )
  }
  if (preview.task) {
    return (
      <>
        {orderButton('重新生成', 'word')}
        <Button kind="seal" onClick={() => run('query', preview.query, '生成失败')}>
          查询结果
        </Button>
      </>
    )
  }
  if (!preview.result) return orderButton('生成预览', 'seal')
  const adopt = async () => {
    await preview.adopt()
    onDone()
  }
  return (
    <>
      {orderButton('重新生成', 'outline')}
      <Button kind="seal" busy={busy.has('adopt')} onClick={() => run('adopt', adopt, '保存失败')}>
        采用结果
      </Button>
    </>
  )
}
