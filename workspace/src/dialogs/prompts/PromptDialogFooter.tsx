import { Button } from "@corvane/page/ui";
import type { MouseEvent, ReactNode } from "react";
import "./prompts.css";

interface PromptDialogFooterProps {
  /** Without it there is no button for a project's file. */
  readonly onImport?: () => void;
  readonly importTestId?: string;
  readonly start?: ReactNode;
  readonly confirmLabel: string;
  readonly confirmTestId?: string;
  readonly onConfirm: () => void;
}

export function PromptDialogFooter(props: PromptDialogFooterProps) {
  const { onImport, importTestId, start, confirmLabel, confirmTestId, onConfirm } = props;
  return (
    <footer className="prompt-footer">
      {onImport && (
        <Button variant="ghost" data-testid={importTestId} onMouseDown={keepFocus} onClick={onImport}>
          Import .corbundle…
        </Button>
      )}
      {start}
      <Button
        variant="primary"
        className="prompt-confirm"
        data-testid={confirmTestId}
        onMouseDown={keepFocus}
        onClick={onConfirm}
      >
        {confirmLabel}
      </Button>
    </footer>
  );
}

/** A press on a button leaves the focus in the dialog's field. */
export const keepFocus = (event: MouseEvent) => event.preventDefault();
