import { getAgentApiService } from "@corvane/page/api";
import { shellStore } from "@corvane/page/appState";
import { messageOf } from "@corvane/page/log";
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
} from "@corvane/page/ui";
import { useState } from "react";
import { collectSupportSnapshot } from "./collectSupportSnapshot.ts";
import { collectDiagnosticAttachments, collectProjectBundleAttachment } from "./supportAttachments.ts";
import "./supportReport.css";

export const SUPPORT_REPORT_MODAL_ID = "support-report";

/** Shows the dialog while the studio's state says so. */
export function SupportReportHost() {
  const isOpen = shellStore(({ modals }) => modals[SUPPORT_REPORT_MODAL_ID] === true);
  return (
    <SupportReportDialog open={isOpen} onClose={() => shellStore.getState().closeModal(SUPPORT_REPORT_MODAL_ID)} />
  );
}

const UNSENT =
  "Your feedback couldn’t be sent: the service didn’t answer. Your text is still here, so try again later.";

interface SupportReportDialogProps {
  readonly open: boolean;
  readonly onClose: () => void;
}

type Progress = { readonly step: "writing" | "sending" | "sent" } | { readonly step: "failed"; readonly error: string };

export function SupportReportDialog({ open, onClose }: SupportReportDialogProps) {
  const [message, setMessage] = useState("");
  const [progress, setProgress] = useState<Progress>({ step: "writing" });
  const isSending = progress.step === "sending";

  function close() {
    if (isSending) return;
    setMessage("");
    setProgress({ step: "writing" });
    onClose();
  }
  async function send() {
    const text = message.trim();
    if (!text) return setProgress({ step: "failed", error: "Please describe your feedback." });
    setProgress({ step: "sending" });
    try {
      await sendSupportReport(text);
      setMessage("");
      setProgress({ step: "sent" });
    } catch (error) {
      setProgress({ step: "failed", error: messageOf(error, UNSENT) });
    }
  }

  return (
    <Modal open={open} onClose={close} aria-labelledby="support-report-title">
      <ModalBackdrop onClose={close} />
      <ModalViewport>
        <ModalPanel size="lg">
          <ModalHeader
            title="Send feedback"
            titleId="support-report-title"
            description="Tell us what happened or what would help."
          />
          <ModalBody className="support-report">
            <label className="field">
              <textarea
                aria-label="Feedback"
                // biome-ignore lint/a11y/noAutofocus: whoever opens this dialog wants to write.
                autoFocus
                rows={4}
                value={message}
                onChange={(event) => setMessage(event.target.value)}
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
                Thanks — your feedback has been received.
              </p>
            )}
            <p className="support-report-note">
              <Icon name="info" size={14} />
              We'll include app version, recent logs, the dump of the window's last crash, audio engine status,
              identifiers, and the active project (.corbundle) with your message. Large audio files may be omitted.
            </p>
          </ModalBody>
          <ModalFooter>
            <Button disabled={isSending} onClick={close}>
              {progress.step === "sent" && !message ? "Close" : "Cancel"}
            </Button>
            <Button variant="primary" isBusy={isSending} disabled={!isSending && !message.trim()} onClick={send}>
              {isSending ? "Sending…" : "Send feedback"}
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

async function sendSupportReport(message: string): Promise<void> {
  const [context, diagnostics, bundle] = await Promise.all([
    collectSupportSnapshot(),
    collectDiagnosticAttachments(),
    collectProjectBundleAttachment(),
  ]);
  await getAgentApiService().submitSupportReport({
    message,
    context,
    attachments: bundle ? [...diagnostics, bundle] : diagnostics,
  });
}
