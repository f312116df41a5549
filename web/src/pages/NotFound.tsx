import { addresses } from '../host/addresses'
import { Link } from '../ui/Link'

export function NotFound() {
  return (
    <main className="page">
      <header>
        <h1 className="page-title">页面不存在</h1>
      </header>
      <p className="page-note">
        <Link href={addresses.library}>返回我的画布</Link>
      </p>
    </main>
  )
}
