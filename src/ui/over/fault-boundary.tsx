import { Component, type ReactNode } from "react";

interface FaultBoundaryProps {
  onFault: (error: unknown) => void;
  /** Stands in the place of what can't be drawn. */
  instead?: (again: () => void) => ReactNode;
  children: ReactNode;
}

/** Keeps a view that can't be drawn from taking the whole window with it. */
export class FaultBoundary extends Component<FaultBoundaryProps, { failed: boolean }> {
  static getDerivedStateFromError(): { failed: boolean } {
    return { failed: true };
  }

  override state = { failed: false };

  override componentDidCatch(error: unknown): void {
    this.props.onFault(error);
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    return this.props.instead?.(() => this.setState({ failed: false }));
  }
}
