import { Component, type ReactNode } from 'react';
import { Misc } from './misc';
import './window.css';

interface State {
  error?: unknown;
  hasFailed: boolean;
}

/** Replaces the window's content when something failed that nobody handled. */
export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { hasFailed: false };

  static getDerivedStateFromError(error: unknown): State {
    return { error, hasFailed: true };
  }

  override componentDidMount(): void {
    window.addEventListener('unhandledrejection', this.onRejection);
  }

  override componentWillUnmount(): void {
    window.removeEventListener('unhandledrejection', this.onRejection);
  }

  private readonly onRejection = ({ reason }: PromiseRejectionEvent) => {
    this.setState({ error: reason, hasFailed: true });
  };

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <main className="error-page" role="alert">
        <h1>Something went wrong</h1>
        <p>{Misc.getErrMsg(this.state.error)}</p>
      </main>
    );
  }
}
