import { Spinner } from "@corvane/page/ui";
import "./studio.css";

/** Appears only when the wait is long enough to be noticed. */
export function WaitingScreen({ text, testId }: { readonly text: string; readonly testId?: string }) {
  return (
    <div role="status" className="waiting" data-testid={testId}>
      <Spinner size={16} />
      {text}
    </div>
  );
}
