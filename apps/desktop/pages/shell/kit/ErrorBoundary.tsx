import { Component, type ReactNode } from 'react';

export interface Failure {
  error: unknown;
  /** Mounts the children anew. */
  retry(): void;
}

interface ErrorBoundaryProps {
  children: ReactNode;
  fallback(failure: Failure): ReactNode;
}

/** Keeps a view that throws from taking the rest of the window with it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override render() {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return this.props.fallback({ ...failure, retry: () => this.setState({ failure: undefined }) });
  }
}
