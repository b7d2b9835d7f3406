/*
 * Shows the notice that a project's instruments are missing, with buttons to download them or put
 * the notice away. It holds no state: MissingProjectSamplersPrompt decides when it appears and
 * what the flags say.
 */
import "./source.css";
import { Button, IconButton } from "@corvane/page/ui";
import type { InstrumentDownload } from "@corvane/playback/host";
import { formatMissingInstrumentsMessage } from "../../transport/index.ts";
import { adviceForDownloads } from "../library/downloadOrTell.ts";

interface MissingInstrumentsToastProps {
  readonly items: readonly InstrumentDownload[];
  readonly isDownloading: boolean;
  /**
   * May still be true from an earlier attempt while a new one runs, so the toast shows the failure
   * only when isDownloading is false.
   */
  readonly hasFailed: boolean;
  readonly onDownload: () => void;
  readonly onDismiss: () => void;
}

export function MissingInstrumentsToast(props: MissingInstrumentsToastProps) {
  const { items, isDownloading, hasFailed, onDownload, onDismiss } = props;
  // The close icon and "Not now" do the same thing. After a failure the Download button stays, so
  // the user can try again from the same toast.
  return (
    <div
      role="status"
      className="agent-pop-in float missing-instruments"
      data-testid="studio-missing-instruments-toast"
    >
      <header>
        <h2 className="grow strong">{items.length === 1 ? "Instrument missing" : "Instruments missing"}</h2>
        <IconButton icon="x" size="toolbar" label="Dismiss" onClick={onDismiss} />
      </header>
      <p>{formatMissingInstrumentsMessage(items.map(({ displayName }) => displayName))}</p>
      {hasFailed && !isDownloading && (
        <p>The download has failed. {adviceForDownloads(items.map(({ instrumentId }) => instrumentId))}</p>
      )}
      <footer className="dialog-footer">
        <Button variant="ghost" onClick={onDismiss}>
          Not now
        </Button>
        <Button
          variant="primary"
          data-testid="studio-missing-instruments-download"
          isBusy={isDownloading}
          onClick={onDownload}
        >
          Download
        </Button>
      </footer>
    </div>
  );
}
