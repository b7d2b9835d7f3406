import { Button } from "@corvane/page/ui";
import { Component, type ReactNode } from "react";
import { Gate } from "../../signIn/Gate.tsx";
import { StoredTheme } from "./StoredTheme.tsx";

interface FailureBoundaryProps {
  readonly children: ReactNode;
}

/** An error while a view is drawn takes the whole page away. Instead of an empty window, the user gets a way back. */
export class FailureBoundary extends Component<FailureBoundaryProps, { readonly hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  /** Those who listen for errors that nobody has handled still hear of it. */
  override componentDidCatch(error: unknown): void {
    reportError(error);
  }

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <StoredTheme>
        <div role="alert" className="whole-window">
          <Gate
            title="The studio has stopped"
            text="Something went wrong in this window."
            moreText="Your projects are saved on this computer. Reload to go on with them."
          >
            <Button variant="primary" autoFocus onClick={() => location.reload()}>
              Reload
            </Button>
          </Gate>
        </div>
      </StoredTheme>
    );
  }
}
