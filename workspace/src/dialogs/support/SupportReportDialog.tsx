/*
 * Lets the user write feedback and sends it with a snapshot of the studio, diagnostics and the
 * project's bundle. The text is kept outside the component at each change, so it outlives a failed
 * attempt. Sending goes on when the dialog is closed, because the host keeps the component
 * mounted. The outcome then appears in the dialog if it is open at that moment, and otherwise as a
 * notice.
 */
import { getAgentApiService } from "@corvane/page/api";
import { shellStore } from "@corvane/page/appState";
import { isServiceHere } from "@corvane/page/desktop";
import { messageOf, withFullStop } from "@corvane/page/log";
import {
  Button,
  Icon,
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
  usePlatformAdapter,
} from "@corvane/page/ui";
import { useRef, useState } from "react";
import { collectSupportSnapshot } from "./collectSupportSnapshot.ts";
import { collectDiagnosticAttachments, collectProjectBundleAttachment } from "./supportAttachments.ts";
import { keepUnsentFeedback, readUnsentFeedback } from "./unsentFeedback.ts";
import "./supportReport.css";

/**
 * The key of this dialog in the store's modals. Opening, closing and both checks of whether it is
 * shown must use the same one.
 */
export const SUPPORT_REPORT_MODAL_ID = "support-report";

/**
 * Reads the store at the moment of the call. The open property won't do for send(), which would
 * still see its value from the render in which it was started.
 */
const isShown = (): boolean => shellStore.getState().modals[SUPPORT_REPORT_MODAL_ID] === true;

/** Shows the dialog while the studio's state says so. */
export function SupportReportHost() {
  const isOpen = shellStore(({ modals }) => modals[SUPPORT_REPORT_MODAL_ID] === true);
  return (
    <SupportReportDialog open={isOpen} onClose={() => shellStore.getState().closeModal(SUPPORT_REPORT_MODAL_ID)} />
  );
}

/** A service on this computer has nobody behind it who reads what it gets. */
const TEXTS = isServiceHere()
  ? {
      purpose: "Your service runs on this computer. It keeps what you write with its data, and sends it to nobody.",
      received: "Your feedback is kept on this computer. It was sent to nobody.",
    }
  : {
      purpose: "Tell us what happened or what would help.",
      received: "Thanks — your feedback has been received.",
    };

/**
 * One text for both places, the dialog and the notice. It promises that the text is kept, which
 * holds because the draft is cleared after a success and not before.
 */
const unsent = (error: unknown): string =>
  `Your feedback couldn’t be sent. ${withFullStop(messageOf(error, "The service didn’t answer."))} ` +
  "Your text is kept, so try again later.";

interface SupportReportDialogProps {
  readonly open: boolean;
  readonly onClose: () => void;
}

/**
 * Just a failure carries a text, so no old error can linger in another step.
 */
type Progress = { readonly step: "writing" | "sending" | "sent" } | { readonly step: "failed"; readonly error: string };

/** Closed while it sends, it tells by a notice how that ended. */
export function SupportReportDialog({ open, onClose }: SupportReportDialogProps) {
  const { notify } = usePlatformAdapter();
  // The function itself is passed, so React calls it once, at the first render, and brings back
  // what was not sent before.
  const [message, setMessage] = useState(readUnsentFeedback);
  // The newest text, for send(): its own message stays what it was when the button was pressed.
  const latest = useRef(message);
  const [progress, setProgress] = useState<Progress>({ step: "writing" });
  const isSending = progress.step === "sending";

  // Every change of the text must go through here, so that the ref, the field and the kept draft
  // agree.
  function write(text: string) {
    latest.current = text;
    setMessage(text);
    keepUnsentFeedback(text);
  }
  function close() {
    // A finished or failed attempt is forgotten, and the next opening starts afresh. One still
    // under way is left alone, so that reopening shows it as sending.
    if (!isSending) setProgress({ step: "writing" });
    onClose();
  }
  async function send() {
    // Just the copy that is sent is trimmed; the field keeps its blanks.
    const text = message.trim();
    if (!text) return setProgress({ step: "failed", error: "Please describe your feedback." });
    setProgress({ step: "sending" });
    try {
      await sendSupportReport(text);
      // Something else may have been written meanwhile.
      if (latest.current.trim() === text) write("");
      // Returning here leaves the outcome on view and skips the reset at the end.
      if (isShown()) return setProgress({ step: "sent" });
      notify("info", TEXTS.received);
    } catch (thrown) {
      // Covers collecting as well as submitting, since both happen within the awaited call.
      const error = unsent(thrown);
      if (isShown()) return setProgress({ step: "failed", error });
      // The notice's button opens the dialog again, where the text is still in the field.
      notify("error", error, { label: "Open", run: () => shellStore.getState().openModal(SUPPORT_REPORT_MODAL_ID) });
    }
    // Reached when the dialog was closed in the meantime. Without it the next opening would still
    // show "Sending…".
    setProgress({ step: "writing" });
  }

  return (
    <Modal open={open} onClose={close} aria-labelledby="support-report-title">
      <ModalBackdrop onClose={close} />
      <ModalViewport>
        <ModalPanel size="lg">
          <ModalHeader title="Send feedback" titleId="support-report-title" description={TEXTS.purpose} />
          <ModalBody className="support-report">
            <label className="field">
              <textarea
                aria-label="Feedback"
                // biome-ignore lint/a11y/noAutofocus: whoever opens this dialog wants to write.
                autoFocus
                rows={4}
                value={message}
                onChange={(event) => write(event.target.value)}
                placeholder="Bugs, feedback, or feature requests — anything that would help during beta."
              />
            </label>
            {progress.step === "failed" && (
              <p role="alert" className="support-report-outcome failed">
                {progress.error}
              </p>
            )}
            {progress.step === "sent" && (
              <p role="status" className="support-report-outcome">
                {TEXTS.received}
              </p>
            )}
            <p className="support-report-note">
              <Icon name="info" size={14} />
              We'll include app version, recent logs, the dump of the window's last crash, audio engine status,
              identifiers, and the active project (.corbundle) with your message. Large audio files may be omitted.
            </p>
          </ModalBody>
          <ModalFooter>
            <Button onClick={close}>{isSending || (progress.step === "sent" && !message) ? "Close" : "Cancel"}</Button>
            <Button variant="primary" isBusy={isSending} disabled={!isSending && !message.trim()} onClick={send}>
              {isSending ? "Sending…" : "Send feedback"}
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

/**
 * Gathers the three parts side by side and submits when all are there. If one of them rejects,
 * nothing is submitted and the error goes to send().
 */
async function sendSupportReport(message: string): Promise<void> {
  const [context, diagnostics, bundle] = await Promise.all([
    collectSupportSnapshot(),
    collectDiagnosticAttachments(),
    collectProjectBundleAttachment(),
  ]);
  // Without a project bundle the diagnostics go alone.
  await getAgentApiService().submitSupportReport({
    message,
    context,
    attachments: bundle ? [...diagnostics, bundle] : diagnostics,
  });
}
