/*
 * Shows the name prompt while the host has a request, and turns what the user does into one of
 * four answers: create, skip, import or cancel. The typed text is kept in an inner component that
 * is keyed by the request, so a new request starts with an empty field.
 */
import {
  type NewProjectNameAnswer,
  type NewProjectNameRequest,
  newProjectNameHost,
} from "@corvane/page/project/catalog";
import { Modal, ModalBackdrop, ModalPanel, ModalViewport } from "@corvane/page/ui";
import { useState } from "react";
import { usePromptHost } from "../prompts/usePromptHost.ts";
import { NewProjectNameForm } from "./NewProjectNameForm.tsx";
import { CANCELED_NAME_PROMPT_RESULT } from "./requestNewProjectName.ts";

const TITLE_ID = "new-project-name-title";

/** Asks for a new project's name whenever some part of the page wants one. */
export function NewProjectNameModal() {
  const { request, requestNumber, respond } = usePromptHost(newProjectNameHost, CANCELED_NAME_PROMPT_RESULT);
  // Both the modal and its backdrop close through this, so that whoever asked gets an answer.
  const cancel = () => respond(CANCELED_NAME_PROMPT_RESULT);
  return (
    <Modal open={request !== null} onClose={cancel} aria-labelledby={TITLE_ID} data-testid="studio-new-project-dialog">
      <ModalBackdrop onClose={cancel} />
      <ModalViewport className="prompt-viewport">
        <ModalPanel size="lg" surface="chip" padded={false} className="prompt-panel">
          {request && <NamePrompt key={requestNumber} canImport={request.canImport} respond={respond} />}
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

interface NamePromptProps extends NewProjectNameRequest {
  readonly respond: (answer: NewProjectNameAnswer) => void;
}

/**
 * The field shows the text as typed, and the answer carries the trimmed name. "  Demo " is created
 * as "Demo", while a field of spaces answers `skip`, for a project without a name of its own.
 */
function NamePrompt({ canImport = false, respond }: NamePromptProps) {
  const [text, setText] = useState("");
  const name = text.trim();
  return (
    <NewProjectNameForm
      titleId={TITLE_ID}
      name={text}
      onNameChange={setText}
      onConfirm={() => respond(name ? { action: "create", name } : { action: "skip" })}
      onImport={canImport ? () => respond({ action: "import" }) : undefined}
    />
  );
}
