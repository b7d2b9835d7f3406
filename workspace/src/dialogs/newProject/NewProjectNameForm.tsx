/*
 * Lays out the name field and the footer of the new project dialog. It holds no state: the text
 * lives in the parent, and typing, Enter and the footer's buttons are passed on as callbacks.
 */
import type { KeyboardEvent } from "react";
import { PromptDialogFooter } from "../prompts/PromptDialogFooter.tsx";

interface NewProjectNameFormProps {
  /**
   * Goes on the label, so that the same words name both the field and the dialog around it.
   */
  readonly titleId: string;
  readonly name: string;
  readonly onNameChange: (name: string) => void;
  readonly onConfirm: () => void;
  /**
   * Left undefined when the request doesn't allow an import.
   */
  readonly onImport?: () => void;
}

const FIELD_ID = "studio-new-project-name";

export function NewProjectNameForm({ titleId, name, onNameChange, onConfirm, onImport }: NewProjectNameFormProps) {
  function onKeyDown(event: KeyboardEvent) {
    // Enter confirms as the footer's button does, even with an empty field. What a blank name
    // means is up to the parent.
    if (event.key !== "Enter") return;
    event.preventDefault();
    onConfirm();
  }
  return (
    <>
      <div className="prompt-field">
        <label id={titleId} htmlFor={FIELD_ID} className="prompt-title">
          New project
        </label>
        <div className="field">
          <input
            id={FIELD_ID}
            data-testid={FIELD_ID}
            aria-label="Project name"
            placeholder="Untitled project"
            autoComplete="off"
            // biome-ignore lint/a11y/noAutofocus: the dialog was opened to type here.
            autoFocus
            value={name}
            onChange={({ target }) => onNameChange(target.value)}
            onKeyDown={onKeyDown}
          />
        </div>
      </div>
      <PromptDialogFooter
        onImport={onImport}
        importTestId="studio-import-project"
        confirmLabel="Create project ↵"
        confirmTestId="studio-new-project-create"
        onConfirm={onConfirm}
      />
    </>
  );
}
