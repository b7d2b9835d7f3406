/// <reference types="vite/types/importMeta.d.ts" />
import { shellStore } from "@corvane/page/appState";
import { desktopBridge, pageBuildSettings } from "@corvane/page/desktop";
import { Button, Modal, ModalBackdrop, ModalPanel, ModalViewport, usePlatformAdapter } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { BrandMark } from "../../signIn/BrandMark.tsx";
import "./about.css";

/**
 * The key in the shell store's `modals` under which the dialog counts as open. Whoever opens it
 * has to use the same one.
 */
export const ABOUT_MODAL_ID = "about-ravo";

const TITLE_ID = "about-title";
const NOTICES_FAILED = "Couldn't open the open-source notices.";

/**
 * An empty setting falls back to the general wording too, because of `||`.
 */
const PUBLISHER = pageBuildSettings.publisher || "the makers of Corvane Studio";

/** Shows the dialog while the studio's state says so. */
export function AboutDialogHost() {
  const isOpen = shellStore(({ modals }) => modals[ABOUT_MODAL_ID] === true);
  return <AboutDialog isOpen={isOpen} onClose={() => shellStore.getState().closeModal(ABOUT_MODAL_ID)} />;
}

interface AboutDialogProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
  /** Without it, the studio is asked. */
  readonly version?: string;
}

export function AboutDialog({ isOpen, onClose, version }: AboutDialogProps) {
  const { notify } = usePlatformAdapter();
  const shownVersion = useRunningVersion(version);
  // Without a desktop bridge the answer is undefined, and a rejected call becomes null. Both end
  // in the same notice as an answer without success, so a press of the button doesn't fail
  // silently.
  async function openNotices() {
    const answer = await desktopBridge()
      ?.openThirdPartyNotices()
      .catch(() => null);
    if (!answer?.success) notify("error", NOTICES_FAILED);
  }
  return (
    <Modal open={isOpen} onClose={onClose} aria-labelledby={TITLE_ID}>
      <ModalBackdrop onClose={onClose} />
      <ModalViewport>
        <ModalPanel size="xs" padded={false} className="about">
          <BrandMark />
          <h2 id={TITLE_ID}>Corvane Studio</h2>
          {shownVersion && <p>Version {shownVersion}</p>}
          <p className="about-publisher">© 2026 {PUBLISHER}. Made with open-source software.</p>
          <footer>
            <Button onClick={() => void openNotices()}>Open-source notices</Button>
            <Button autoFocus onClick={onClose}>
              Close
            </Button>
          </footer>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

/**
 * Gives the version handed in, or else the one that the desktop bridge reports. Until the answer
 * is there, and when it fails or is blank, the result is null and the dialog leaves out its
 * version line. An empty `given` counts as none.
 */
function useRunningVersion(given: string | undefined): string | null {
  const [asked, setAsked] = useState<string | null>(null);
  useEffect(() => {
    if (given) return undefined;
    // An answer that arrives after the dialog is gone, or after `given` has changed, must not be
    // stored any more.
    let isShown = true;
    desktopBridge()
      ?.getAppVersion()
      .then(
        (answer) => isShown && setAsked(answer?.trim() || null),
        () => {},
      );
    return () => {
      isShown = false;
    };
  }, [given]);
  return given || asked;
}
