/** Every control in all its states, for the eye and for the browser tests. Only the development server shows it. */
import './tokens.css'
import './base.css'

import {
  Crop,
  Ellipsis,
  GripVertical,
  Image as ImageIcon,
  Pencil,
  Plus,
  Search,
  Trash2,
} from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { applyTheme } from '../host/theme'
import { Button, IconButton } from './Button'
import { Compare } from './Compare'
import { CompareViewer } from './CompareViewer'
import { Dialog } from './Dialog'
import { Field } from './Field'
import './gallery.css'
import { Icon } from './Icon'
import { Menu } from './Menu'
import { Modal } from './Modal'
import { followMotionPreference } from './motion'
import { usePressFeedback } from './press-feedback'
import { type Option, Select } from './Select'
import { Slider } from './Slider'
import { Checkbox, Switch } from './Switch'
import { useSortable } from './sortable'
import { TextArea, TextField } from './TextField'

const models: Option[] = [
  { value: 'auto', label: '自动选择' },
  { value: 'pro', label: 'Nano Banana Pro', group: '图片', description: '最多 14 张输入图像' },
  { value: 'lite', label: 'Nano Banana Lite', group: '图片' },
  { value: 'old', label: 'Nano Banana', group: '图片', disabled: true },
  { value: 'h3', label: 'MiniMax H3', group: '视频' },
  { value: 'seedance', label: 'Seedance 2.5', group: '视频' },
]

const sizes: Option[] = ['1K', '2K', '4K'].map(size => ({ value: size, label: size }))

function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <h2>{title}</h2>
      {children}
    </section>
  )
}

function Buttons() {
  const [pressed, setPressed] = useState(false)
  return (
    <Part title="按钮">
      <div className="row">
        <Button kind="seal">运行</Button>
        <Button kind="outline">修改要求</Button>
        <Button>取消</Button>
        <IconButton icon={Crop} label="裁剪" />
        <IconButton
          icon={ImageIcon}
          label="标记"
          aria-pressed={pressed}
          onClick={() => setPressed(!pressed)}
        />
      </div>
      <div className="row">
        <Button kind="seal" disabled>
          运行
        </Button>
        <Button kind="outline" disabled>
          修改要求
        </Button>
        <Button disabled>取消</Button>
        <IconButton icon={Crop} label="裁剪" disabled />
      </div>
      <div className="row">
        <Button kind="seal" icon={Plus}>
          新建画布
        </Button>
        <Button kind="outline" busy>
          获取模型
        </Button>
        <Menu
          label="更多操作"
          entries={[
            { label: '重命名', icon: Pencil, onChoose: () => undefined },
            { label: '裁剪', icon: Crop, disabled: true, onChoose: () => undefined },
            { label: '删除', icon: Trash2, danger: true, onChoose: () => undefined },
          ]}
        >
          {trigger => <IconButton icon={Ellipsis} label="更多操作" {...trigger} />}
        </Menu>
      </div>
    </Part>
  )
}

function Fields() {
  const [model, setModel] = useState('pro')
  return (
    <Part title="字段">
      <Field label="模型">
        {control => <Select options={models} value={model} onChange={setModel} {...control} />}
      </Field>
      <Field label="分辨率" hint="不悬停展开">
        {control => <Select options={sizes} openOnHover={false} {...control} />}
      </Field>
      <Field label="接口地址" error="请填写有效的 http:// 或 https:// 接口地址">
        {control => <TextField defaultValue="ark.cn-beijing" invalid {...control} />}
      </Field>
      <TextField icon={Search} placeholder="搜索画布" aria-label="搜索画布" />
      <Select options={[]} placeholder="请先配置模型" label="没有模型" />
      <Field label="提示词">
        {control => <TextArea defaultValue="保留茶罐与标签，换成灰绿色的墙和台面。" {...control} />}
      </Field>
    </Part>
  )
}

function Switches() {
  const [on, setOn] = useState(true)
  const [size, setSize] = useState(32)
  return (
    <Part title="开关">
      <div className="row">
        <Switch checked={!on} onChange={next => setOn(!next)} label="停用" />
        <Switch checked={on} onChange={setOn}>
          已启用
        </Switch>
        <Switch checked={false} onChange={setOn} label="不可用" disabled />
      </div>
      <div className="row">
        <Checkbox checked={!on} onChange={next => setOn(!next)} label="不选" />
        <Checkbox checked={on} onChange={setOn}>
          每次导出时选择文件位置
        </Checkbox>
        <Checkbox checked={false} onChange={setOn} label="不可选" disabled />
      </div>
      <Slider label="笔刷大小" min={2} max={200} value={size} onChange={setSize} />
      <p className="num muted">{size} px</p>
    </Part>
  )
}

function Rows() {
  const [ids, setIds] = useState(['SUXI 主账号', '火山方舟', 'MiniMax 备用', 'TokenAI 中转'])
  const sortable = useSortable({
    ids,
    onMove(id, target) {
      const rest = ids.filter(other => other !== id)
      rest.splice(ids.indexOf(target), 0, id)
      setIds(rest)
    },
  })
  return (
    <Part title="排序">
      <ul className="rows">
        {ids.map(id => (
          <li key={id} {...sortable.row(id)}>
            <button type="button" aria-label={`移动 ${id}`} {...sortable.handle(id)}>
              <Icon of={GripVertical} />
            </button>
            {id}
          </li>
        ))}
      </ul>
    </Part>
  )
}

function picture(colour: string, width = 480, height = 320): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${colour}"/><circle cx="50%" cy="50%" r="60" fill="white" fill-opacity=".7"/></svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

function Panels() {
  const [open, setOpen] = useState<'panel' | 'modal' | 'viewer' | null>(null)
  const close = () => setOpen(null)
  const image = (id: string, src: string) => ({ id, assetId: id, src, width: 480, height: 320 })
  return (
    <Part title="面板">
      <div className="row">
        <Button onClick={() => setOpen('panel')}>编辑面板</Button>
        <Button onClick={() => setOpen('modal')}>简单面板</Button>
        <Button onClick={() => setOpen('viewer')}>划像对比</Button>
      </div>
      <Dialog
        open={open === 'panel'}
        title="添加服务商"
        section="服务商"
        onClose={close}
        footer={
          <>
            <Button onClick={close}>取消</Button>
            <Button kind="seal">添加连接</Button>
          </>
        }
      >
        <Field label="名称">{control => <TextField data-initial-focus {...control} />}</Field>
        <Field label="协议">{control => <Select options={models} {...control} />}</Field>
      </Dialog>
      {open === 'modal' && (
        <Modal label="简单面板" onClose={close}>
          <div className="modal-text">
            <h2 className="panel-title">音视频工具</h2>
            <p>音视频处理需要下载本机工具。</p>
            <Button kind="outline" onClick={close}>
              知道了
            </Button>
          </div>
        </Modal>
      )}
      {open === 'viewer' && (
        <CompareViewer
          source={image('a', picture('teal'))}
          result={{ ...image('b', picture('peru', 640)), width: 640 }}
          onClose={close}
        />
      )}
      <Compare
        before={{ src: picture('teal') }}
        after={{ src: picture('peru') }}
        style={{ height: 180 }}
      />
    </Part>
  )
}

function Gallery() {
  const page = useRef<HTMLElement>(null)
  usePressFeedback(page)
  return (
    <main ref={page} className="gallery">
      <header>
        <h1 className="page-title">控件与状态</h1>
        <Button onClick={() => applyTheme('light')}>亮色</Button>
        <Button onClick={() => applyTheme('dark')}>暗色</Button>
      </header>
      <div className="columns">
        <div>
          <Buttons />
          <Switches />
        </div>
        <div>
          <Fields />
        </div>
        <div>
          <Rows />
          <Panels />
        </div>
      </div>
    </main>
  )
}

followMotionPreference()
applyTheme(window.location.hash === '#dark' ? 'dark' : 'light')
const root = document.getElementById('root')
if (root) createRoot(root).render(<Gallery />)
