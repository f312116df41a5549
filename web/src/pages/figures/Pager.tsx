import { Button } from '../../ui/Button'
import './figures.css'

interface Props {
  label?: string
  page: number
  /** How many there are, where that is known. */
  pages?: number
  hasNext: boolean
  onPage: (page: number) => void
}

export function Pager({ label, page, pages, hasNext, onPage }: Props) {
  return (
    <nav className="pager" aria-label={label}>
      <Button disabled={page <= 1} onClick={() => onPage(page - 1)}>
        上一页
      </Button>
      <span className="num">{pages ? `${page} / ${pages}` : page}</span>
      <Button disabled={!hasNext} onClick={() => onPage(page + 1)}>
        下一页
      </Button>
    </nav>
  )
}
