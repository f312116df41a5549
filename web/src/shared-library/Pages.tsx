import { ChevronLeft, ChevronRight } from 'lucide-react'
import { libraryPageSize } from '../api/library'
import { IconButton } from '../ui/Button'

interface Props {
  offset: number
  total: number
  onTurn: (offset: number) => void
}

export function Pages({ offset, total, onTurn }: Props) {
  const pages = Math.ceil(total / libraryPageSize)
  const page = offset / libraryPageSize + 1
  return (
    <nav className="library-pages" aria-label="资源分页">
      <IconButton
        icon={ChevronLeft}
        label="上一页"
        disabled={page <= 1}
        onClick={() => onTurn(offset - libraryPageSize)}
      />
      <span className="num">
        {page} / {pages}
      </span>
      <IconButton
        icon={ChevronRight}
        label="下一页"
        disabled={page >= pages}
        onClick={() => onTurn(offset + libraryPageSize)}
      />
    </nav>
  )
}
