import { pageLogger } from "@corvane/page/log";
import { Component, type ReactNode } from "react";

interface PlainOnFailureProps {
  /** Shown in place of a view that can't be drawn. */
  readonly text: string;
  readonly children: ReactNode;
}

/** What one message holds must not take the studio away: the next start would show it again. */
export class PlainOnFailure extends Component<PlainOnFailureProps, { readonly hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  override componentDidCatch(error: unknown): void {
    pageLogger.error("[Transcript] A message could not be drawn:", error);
  }

  override render(): ReactNode {
    return this.state.hasFailed ? <PlainText text={this.props.text} /> : this.props.children;
  }
}

export const PlainText = ({ text }: { readonly text: string }) => <p className="plain-text">{text}</p>;
