import './sheet.css'

/** Stands for a node of a kind that this version does not know. */
export function UnknownCard() {
  return <p className="sheet muted">此节点来自其他版本，内容会原样保留。</p>
}
