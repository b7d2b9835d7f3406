/*
 * Shows one rename question at a time and hands the answer back to whoever asked. A request comes
 * in through the port, usePromptHost turns it into state, and a form appears for it. Saving
 * answers with the trimmed name, any way of closing with null. The typed text lives in the form,
 * whose key is the request's number, so each request starts from its own initial value.
 */
import {
  Button,
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
  type RenameRequest,
  renamePromptHost,
} from "@corvane/page/ui";
import { useState } from "react";
import { usePromptHost } from "../prompts/usePromptHost.ts";

/**
 * These ids link the dialog to its heading and the field to its error. They can be fixed because
 * there is one form at a time.
 */
const TITLE_ID = "rename-dialog-title";
const ERROR_ID = "rename-dialog-error";

/** Asks for another name of a clip, a track or a chat, whenever some part of the page wants one. */
export function RenameModal() {
  // The second null is also the answer for an asker who is pushed aside by the next one, or whose
  // dialog is unmounted. Callers must tell it from "", which is a saved empty name.
  const { request, requestNumber, respond } = usePromptHost<RenameRequest, string | null>(renamePromptHost, null);
  const cancel = () => respond(null);
  return (
    <Modal open={request !== null} onClose={cancel} aria-labelledby={TITLE_ID} data-testid="studio-rename-dialog">
      <ModalBackdrop onClose={cancel} />
      <ModalViewport>
        <ModalPanel size="sm">
          {request && <RenameForm key={requestNumber} {...request} respond={respond} />}
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

interface RenameFormProps extends RenameRequest {
  readonly respond: (answer: string | null) => void;
}

function RenameForm({ title, label, initialValue, validate, allowEmpty = false, respond }: RenameFormProps) {
  const [text, setText] = useState(initialValue);
  const name = text.trim();
  // An empty name is not validated; allowEmpty alone decides on it. So "  " becomes "", has no
  // error, and can be saved just when allowEmpty is true. The null at the end turns undefined and
  // "" into one value, on which aria-invalid relies.
  const error = (name && validate?.(name)) || null;
  const canSave = (allowEmpty || name !== "") && !error;
  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page again.
        event.preventDefault();
        if (canSave) respond(name);
      }}
    >
      <ModalHeader title={title} titleId={TITLE_ID} />
      <ModalBody>
        <div className="field">
          <input
            data-testid="studio-rename-input"
            aria-label={label ?? "Name"}
            placeholder={label}
            aria-invalid={error !== null}
            aria-describedby={error ? ERROR_ID : undefined}
            autoComplete="off"
            // biome-ignore lint/a11y/noAutofocus: the dialog was opened to type here.
            autoFocus
            value={text}
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => setText(target.value)}
          />
        </div>
        {error && (
          <p role="alert" id={ERROR_ID} className="field-note error" data-testid="studio-rename-error">
            {error}
          </p>
        )}
      </ModalBody>
      <ModalFooter>
        <Button data-testid="studio-rename-cancel" onClick={() => respond(null)}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" data-testid="studio-rename-save" disabled={!canSave}>
          Save
        </Button>
      </ModalFooter>
    </form>
  );
}
