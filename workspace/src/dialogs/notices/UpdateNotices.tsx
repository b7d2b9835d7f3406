/*
 * Shows one of two notices, depending on how this version gets on with the hosted service: a modal
 * that can't be dismissed when an update is required, or a banner when one is recommended. Both
 * share a row with the version and the update button, driven by the same update controls.
 */
import { clearStudioUpdateRecommendation } from "@corvane/page/api";
import { desktopBridge } from "@corvane/page/desktop";
import { type UpdateControls, useUpdateControls } from "@corvane/page/settings";
import {
  Button,
  Icon,
  Modal,
  ModalBackdrop,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
} from "@corvane/page/ui";
import { useIsUpdateRequired, useStudioCompatibility, workOffline } from "./compatibility.ts";
import "./updateNotices.css";

const TITLE_ID = "update-required-title";
const TEXT_ID = "update-required-text";

/** Stands before everything else while the hosted service refuses this version. */
export const UpdateRequiredGate = () => (useIsUpdateRequired() ? <UpdateRequiredNotice /> : null);

function UpdateRequiredNotice() {
  const compatibility = useStudioCompatibility();
  // Null when the status carries no minimum version; the text then does without it.
  const minimumVersion = compatibility.status === "update_required" ? compatibility.minimumVersion : null;
  const updates = useUpdateControls();
  // Working offline is offered only when an update can't be had here: there is no updater, or its
  // attempt came to nothing. Until then the update is the one thing to do, as Escape and `onClose`
  // have no effect.
  const isUpdateOutOfReach = !desktopBridge()?.updates || hasEndedWithoutUpdate(updates);
  return (
    <Modal
      open
      role="alertdialog"
      zIndex="overlay"
      closeOnEscape={false}
      onClose={() => {}}
      aria-labelledby={TITLE_ID}
      aria-describedby={TEXT_ID}
    >
      <ModalBackdrop />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader title="Update Corvane Studio" titleId={TITLE_ID} />
          <p id={TEXT_ID} className="dialog-description">
            {updateRequiredText(minimumVersion)}
          </p>
          <ModalFooter className="update-required">
            <UpdateActionRow updates={updates} />
            {isUpdateOutOfReach && <Button onClick={workOffline}>Work offline</Button>}
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

function updateRequiredText(minimumVersion: string | null): string {
  // The leading full stop ends the sentence before it. With "2.4.0" the text reads "no longer
  // supported. Corvane Studio 2.4.0 or later is required. Update…", and without a version "no
  // longer supported. Update…".
  const required = minimumVersion ? `. Corvane Studio ${minimumVersion} or later is required` : "";
  return `This version is no longer supported${required}. Update to keep working.`;
}

/**
 * A check still under way doesn't count as ended, so the offline button may appear only after it.
 */
const hasEndedWithoutUpdate = ({ updateStatus, noUpdatesFound }: UpdateControls): boolean =>
  noUpdatesFound || updateStatus === "UNSUPPORTED_OS" || updateStatus === "ERROR";

export const UpdateRecommendedGate = () =>
  useStudioCompatibility().status === "update_recommended" ? <UpdateRecommendedBanner /> : null;

/**
 * Leaves the page usable, unlike the required notice. Dismissing clears the recommendation in the
 * shared state, not just in this view.
 */
function UpdateRecommendedBanner() {
  return (
    <div role="status" className="update-banner">
      <Icon name="info" />
      <span className="grow">Corvane Studio couldn’t read a response from the server. A newer version may fix it.</span>
      <UpdateActionRow updates={useUpdateControls()} />
      <Button variant="ghost" size="toolbar" onClick={clearStudioUpdateRecommendation}>
        Dismiss
      </Button>
    </div>
  );
}

/**
 * The button is disabled during a check, so that a second press can't start another action
 * meanwhile.
 */
function UpdateActionRow({ updates }: { updates: UpdateControls }) {
  const { versionText, updateButtonLabel, isCheckingUpdates, handleUpdateAction } = updates;
  return (
    <>
      <span className="label update-version">{versionText}</span>
      <Button disabled={isCheckingUpdates} onClick={() => void handleUpdateAction()}>
        {updateButtonLabel}
      </Button>
    </>
  );
}
