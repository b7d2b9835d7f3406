/*
 * Shows a blocking dialog while playback waits for instruments, with one progress row for each.
 * The list comes from the parent, but each row reads its own percentage from
 * instrumentInstallService, so progress doesn't have to pass through the parent.
 */
import "./source.css";
import { Button, Modal, ModalBackdrop, ModalFooter, ModalPanel, ModalViewport, Spinner } from "@corvane/page/ui";
import type { InstrumentDownload } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { useSyncExternalStore } from "react";

/**
 * The ids tie the title and the text to the dialog for screen readers. They are fixed, so only one
 * such dialog may be on the page at a time.
 */
const TITLE_ID = "playback-instrument-download-title";
const BODY_ID = "playback-instrument-download-body";

interface InstrumentDownloadModalProps {
  readonly items: readonly InstrumentDownload[];
  /** Ends the wait, not the download: on a slow line that may take longer than anybody stays away from the studio. */
  readonly onCancel: () => void;
}

/** Stays until the instruments are there, or playback no longer waits for them. */
export function InstrumentDownloadModal({ items, onCancel }: InstrumentDownloadModalProps) {
  const body =
    items.length === 1
      ? `Playback will start when ${items[0]!.displayName} finishes downloading.`
      : "Playback will start when these instruments finish downloading.";
  // Escape is turned off and onClose does nothing, which leaves Cancel as the dialog's own way
  // out. Otherwise the dialog goes when the parent stops rendering it.
  return (
    <Modal
      open
      onClose={stay}
      closeOnEscape={false}
      zIndex="confirm"
      aria-labelledby={TITLE_ID}
      aria-describedby={BODY_ID}
    >
      <ModalBackdrop />
      <ModalViewport>
        <ModalPanel size="sm" className="instrument-downloads" data-testid="studio-playback-instrument-download-modal">
          <header>
            <Spinner />
            <h2 id={TITLE_ID} className="strong">
              Downloading instruments
            </h2>
          </header>
          <p id={BODY_ID}>{body}</p>
          <ul>
            {items.map((item) => (
              <InstrumentDownloadProgressRow key={item.instrumentId} {...item} />
            ))}
          </ul>
          <ModalFooter>
            <Button onClick={onCancel}>Cancel</Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

const stay = () => {};

export function InstrumentDownloadProgressRow({ instrumentId, displayName }: InstrumentDownload) {
  // The snapshot is a rounded number and not the install record, so a row renders again only when
  // its whole percentage changes.
  const percent = useSyncExternalStore(instrumentInstallService.subscribe, () => {
    // An instrument without a record, or whose record has no progress yet, counts as 0. Values are
    // held between 0 and 100: 47.6 shows 48, and 100.7 shows 100.
    const progress = instrumentInstallService.getInstallRecord(instrumentId)?.downloadProgress ?? 0;
    return Math.min(100, Math.max(0, Math.round(progress)));
  });
  return (
    <li>
      <span className="grow cut">{displayName}</span>
      <span>{percent}%</span>
    </li>
  );
}
