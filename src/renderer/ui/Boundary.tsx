import { errorMessage } from "@tolvan-ai/base/portable";
import { Component, type ReactNode } from "react";
import { Note } from "./Note";

interface BoundaryProps {
  /** Takes the failure where there is no place to show it in. */
  readonly onFailure?: (failure: unknown) => void;
  /** Stands in the place of what failed, instead of the failure's own words. */
  readonly fallback?: ReactNode;
  readonly children: ReactNode;
}

/** Shows a failure to draw in the place of what failed, so that the rest of the window stays usable. A new `key` tries again. */
export class Boundary extends Component<BoundaryProps, { readonly failure: string | null }> {
  override state: { readonly failure: string | null } = { failure: null };

  static getDerivedStateFromError(error: unknown) {
    return { failure: errorMessage(error) };
  }

  override componentDidCatch(error: unknown): void {
    this.props.onFailure?.(error);
  }

  override render(): ReactNode {
    if (this.state.failure === null) return this.props.children;
    return this.props.fallback ?? (!this.props.onFailure && <Note kind="err">{this.state.failure}</Note>);
  }
}
