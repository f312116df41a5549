import { useEditor } from '../../canvas/editor'
import type { EditorProps } from '../../canvas/open'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { Order } from '../room/Order'
import { Room } from '../room/Room'
import { usePicture } from '../use-picture'
import { titles } from './bench'
import { EraseBench } from './EraseBench'
import { LayerBench } from './LayerBench'
import { MarkBench } from './MarkBench'

const benches = {
  annotate: MarkBench,
  erase: EraseBench,
  layers: LayerBench,
  'remove-bg': LayerBench,
}

/** Prepares an edit of one picture. Each kind has a bench of its own. */
export function Workbench(props: EditorProps<'workbench'>) {
  const { node, assetId, mode } = props
  const editor = useEditor()
  const { size, hasFailed } = usePicture(assetId)
  const Bench = benches[mode]
  if (size) return <Bench {...props} picture={size} />

  const close = () => editor.close(node.id)
  return (
    <Room label="图像编辑工作台" title={titles[mode]} status="" onClose={close}>
      <Order>
        <ErrorLine>{hasFailed && '图像无法加载，请返回画布重新打开'}</ErrorLine>
        <span className="gap" />
        <Button onClick={close}>返回画布</Button>
      </Order>
    </Room>
  )
}
