import { Component, type ReactNode } from 'react'

/** Shows the fallback in place of children that fail to draw: for trimmings that must not take the screen down with them. */
export class RenderGuard extends Component<{ fallback?: ReactNode; children?: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children
  }
}
