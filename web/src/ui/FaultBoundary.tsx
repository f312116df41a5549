import { Component, type ReactNode } from 'react'

interface Props {
  /** Stands in for a part that cannot be drawn. */
  fallback: ReactNode
  onFault?: () => void
  children: ReactNode
}

/** Keeps a fault in one part from taking the whole page with it. */
export class FaultBoundary extends Component<Props, { hasFailed: boolean }> {
  state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  componentDidCatch() {
    this.props.onFault?.()
  }

  render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children
  }
}
