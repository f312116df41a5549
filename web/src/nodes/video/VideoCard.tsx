import { Pause, Play } from 'lucide-react'
import { useRef, useState } from 'react'
import { useStore } from 'zustand'
import { takeHdrFrame } from '../../api/media'
import { messageOf } from '../../api/request'
import { addExtracted } from '../../canvas/commands/cards'
import { uploadFile } from '../../canvas/commands/upload'
import { useEditor } from '../../canvas/editor'
import type { Open } from '../../canvas/open'
import { portValue } from '../../model/flow/values'
import { sizePatience } from '../../runs/draw'
import { grabFrame } from '../../runs/grab-frame'
import { elapsedText } from '../../runs/progress'
import { useGraph } from '../../store/use-session'
import { Button, IconButton } from '../../ui/Button'
import { Film, lastMoment } from '../../ui/Film'
import { Slider } from '../../ui/Slider'
import { CardActions } from '../CardActions'
import type { CardProps } from '../card'
import { Face } from '../Face'
import { MediaSteps } from '../MediaSteps'
import { useIsNear } from '../Picture'
import { Placeholder } from '../Placeholder'
import { ShareButton } from '../ShareButton'
import { Poster } from './Poster'
import './video.css'

const unplayable = '这里无法播放此视频，可下载后观看'

/**
 * A film, played where it lies. Until it is played or sought its poster stands for it: WebKit needs some 60 MB for each
 * film that is loaded, and eight that are only shown hold up a zoom for half a second. It also stands for a film that cannot be played here, which says so.
 */
export function VideoCard({ node, isEditable, hasActions }: CardProps) {
  const editor = useEditor()
  const { session, assetUrl } = editor
  const assetId = useGraph(session, graph => portValue(graph, node.id, 'output').assetIds[0])
  const size = useStore(editor.measures.state, ({ pictures }) => pictures.get(assetId ?? ''))
  const video = useRef<HTMLVideoElement>(null)
  const isNear = useIsNear(node)
  const [isPlaying, setPlaying] = useState(false)
  const [isPosterHidden, setPosterHidden] = useState(false)
  const [time, setTime] = useState(0)
  /** Nothing until the film is loaded; 0 when it does not tell. */
  const [duration, setDuration] = useState<number>()
  const soughtPart = useRef(0)
  /** It plays as soon as it can. */
  const isStarting = useRef(false)
  /** From then on the state of a film that rests says nothing more in WebKit 2.50. */
  const wasSought = useRef(false)
  const firstClick = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [isBusy, setBusy] = useState(false)
  const [fault, setFault] = useState('')
  /** Sought are shares of the film while its duration is not known. */
  const length = duration ?? 1
  const height = size ? (node.width * size.height) / size.width : (node.width * 9) / 16
  const title = node.title || '未命名素材'
  if (!assetId) {
    return (
      <figure className="print">
        <Face node={node} height={height}>
          <Placeholder node={node} isEditable={isEditable}>
            选择本地文件
          </Placeholder>
        </Face>
      </figure>
    )
  }

  const seek = (to: number) => {
    if (duration === undefined) soughtPart.current = to
    else if (video.current) video.current.currentTime = to
    setPosterHidden(true)
    setTime(to)
  }
  // A start that a second click takes back is no fault; faults of the film come as events.
  const play = () => video.current?.play().catch(() => {})
  const pause = () => {
    isStarting.current = false
    setPlaying(false)
    video.current?.pause()
  }
  const toggle = () => {
    const film = video.current
    if (fault || !film) return
    if (isStarting.current || !film.paused) return pause()
    // A film whose end was sought rests a moment before it, and begins anew all the same.
    if (!film.ended && film.currentTime > film.duration - 1.5 * lastMoment) film.currentTime = 0
    play()
    if (film.readyState >= (wasSought.current ? film.HAVE_METADATA : film.HAVE_FUTURE_DATA)) return
    // On a busy machine WebKit stops for good after the first pictures when it plays what it has yet to load. The call
    // above is still needed: only a click may start a sound.
    isStarting.current = true
    film.pause()
  }
  // It may be the first of a double click, which opens the film. One that starts and stops at once can bring the whole page
  // of WebKit 2.50 to a standstill: the page waits for the film, whose next picture waits for the page.
  const click = () => {
    clearTimeout(firstClick.current)
    if (isPlaying) pause()
    else firstClick.current = setTimeout(toggle, 200)
  }
  const open = (what: Open<'film' | 'clip'>) => {
    clearTimeout(firstClick.current)
    if (fault) return
    pause()
    editor.open(what)
  }
  const extract = async () => {
    if (!video.current) return
    setBusy(true)
    try {
      const { canvasId } = session.state.getState()
      const shown = { assetId, time: video.current.currentTime }
      const frameId =
        (await takeHdrFrame(editor.request, canvasId ?? '', shown)) ??
        (await uploadFile(editor, await grabFrame(video.current))).assetId
      const failure = await addExtracted(editor, node.id, 'frame', frameId, assetId)
      if (failure) editor.notify(`当前帧已提取，但${failure}`)
      else editor.notify('当前帧已保存，并已连接图像展示节点', { isSuccess: true })
    } catch (error) {
      editor.notify(messageOf(error, '提取失败'))
    } finally {
      setBusy(false)
    }
  }

  return (
    // The second press may last beyond the moment in which one click would start the film.
    <figure className="print" onPointerDown={() => clearTimeout(firstClick.current)}>
      <Face
        node={node}
        height={height}
        onClick={click}
        onDoubleClick={() => open({ what: 'film', id: node.id })}
      >
        <Film
          ref={video}
          src={assetUrl(assetId)}
          preload={hasActions || isPosterHidden ? 'metadata' : 'none'}
          hidden={!isPosterHidden || fault !== ''}
          aria-label={title}
          onError={({ currentTarget: { error } }) =>
            setFault(error?.code === MediaError.MEDIA_ERR_NETWORK ? '视频加载失败' : unplayable)
          }
          onResize={({ currentTarget: { videoWidth: width, videoHeight: height } }) => {
            if (width === 0) return
            setFault(said => (said === unplayable ? '' : said))
            editor.measures.setPicture(assetId, { width, height })
          }}
          // Of a recording without an index it becomes known as the film plays.
          onDurationChange={({ currentTarget: film }) =>
            duration !== undefined && Number.isFinite(film.duration) && setDuration(film.duration)
          }
          onLoadedMetadata={({ currentTarget: film }) => {
            // Recordings made by a browser do not tell it.
            const told = Number.isFinite(film.duration) ? film.duration : 0
            setDuration(told)
            if (soughtPart.current > 0) film.currentTime = soughtPart.current * told
            // Of a film in an unknown format some engines play the sound alone.
            const look = () => {
              if (film.readyState === film.HAVE_NOTHING || film.videoWidth > 0) return
              pause()
              setFault(unplayable)
            }
            if (film.videoWidth === 0) setTimeout(look, sizePatience)
          }}
          onCanPlay={() => {
            if (isStarting.current) play()
            isStarting.current = false
          }}
          onTimeUpdate={event => setTime(event.currentTarget.currentTime)}
          onEmptied={() => {
            // Another film lies on the card from now on.
            isStarting.current = false
            wasSought.current = false
            setPlaying(false)
            setPosterHidden(false)
            setFault('')
            setTime(0)
            setDuration(undefined)
            soughtPart.current = 0
          }}
          onPlay={() => {
            setPlaying(true)
            setPosterHidden(true)
          }}
          onSeeking={() => {
            wasSought.current = true
            setPosterHidden(true)
          }}
          onPause={() => setPlaying(isStarting.current)}
        />
        {isNear && (fault || !isPosterHidden) && (
          <Poster
            key={assetId}
            address={assetUrl(assetId, { cover: true })}
            title={title}
            isAlone={fault !== ''}
            onLoad={shape => !size && editor.measures.setPicture(assetId, shape)}
            onMissing={() => setPosterHidden(true)}
          />
        )}
      </Face>
      <figcaption className="caption" title={title} data-keeps-keys="">
        {fault ? (
          <>
            <span className="fault clip" role="alert" title={fault}>
              {fault}
            </span>
            <Button onClick={() => video.current?.load()}>重试</Button>
          </>
        ) : (
          <>
            <IconButton
              icon={isPlaying ? Pause : Play}
              label={isPlaying ? '暂停视频' : '播放视频'}
              onClick={toggle}
            />
            <Slider
              label="视频时间进度条"
              min={0}
              max={length}
              step={0.01}
              value={Math.min(time, length)}
              aria-valuetext={elapsedText(time * 1000)}
              disabled={length === 0}
              onChange={seek}
            />
            <span
              className="detail num"
              style={{ visibility: duration === undefined ? 'hidden' : undefined }}
            >
              {elapsedText(time * 1000)} / {elapsedText(length * 1000)}
            </span>
          </>
        )}
      </figcaption>
      <CardActions
        isShown={hasActions}
        box={node}
        download={{ address: assetUrl(assetId), name: title }}
        share={isEditable && <ShareButton media={{ assetId, isVideo: true }} />}
      >
        {isEditable && (
          <>
            <MediaSteps node={node} />
            <Button busy={isBusy} onClick={extract}>
              提取当前帧
            </Button>
            <Button
              disabled={!duration}
              onClick={() => {
                const isAtEnd = time > length - 1.5 * lastMoment
                open({ what: 'clip', id: node.id, time: isAtEnd ? length : time, duration: length })
              }}
            >
              截取片段
            </Button>
          </>
        )}
      </CardActions>
    </figure>
  )
}
