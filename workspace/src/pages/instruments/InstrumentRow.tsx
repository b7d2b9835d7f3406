/*
 * Draws one instrument of the list with its name, a line of details, its state and the buttons
 * that fit that state. What can be done is worked out outside the component, from the install
 * record and the ids that are being worked on. Clicks go to the parent's callbacks, and their
 * effect comes back as new `row` and `busy` props.
 */
import { Button, Icon, IconButton, Spinner } from "@corvane/page/ui";
import { type InstrumentCatalogRow, instrumentInstallService } from "@corvane/playback/library";
import {
  type BusyInstruments,
  describeInstrument,
  type InstrumentRowState,
  instrumentRowState,
} from "./instrumentLists.ts";

interface InstrumentRowProps {
  readonly row: InstrumentCatalogRow;
  /**
   * The same two ids go to all rows; a row is busy when its own id is among them.
   */
  readonly busy: BusyInstruments;
  readonly onDownload: () => void;
  readonly onRemove: () => void;
}

/**
 * A broken download shows both buttons, as it can be fetched again or removed. During an install
 * the download button stays in place, disabled and with a spinner.
 */
export function InstrumentRow({ row, busy, onDownload, onRemove }: InstrumentRowProps) {
  const usesBundledAssets = instrumentInstallService.usesBundledInstrumentAssets();
  const state = instrumentRowState(row, busy, usesBundledAssets);
  const { canDownload, canRemove, isInstalling, isRemoving } = state;
  // True just where a bundled instrument can't be removed, so that the title explains why the
  // button is absent.
  const isShipped = usesBundledAssets && row.install?.source === "bundled" && state.status === "installed";
  return (
    <li className="setting instrument">
      <div>
        <div>{row.displayName}</div>
        <p>{describeInstrument(row, usesBundledAssets)}</p>
      </div>
      <div className="do">
        <span
          className={`instrument-status ${state.status}`}
          title={isShipped ? "Shipped with app — not removable from cache" : undefined}
        >
          {state.status === "installed" && <Icon name="check" size={14} />}
          {statusText(state, row.install?.downloadProgress)}
        </span>
        <span className="instrument-buttons">
          {canRemove && (
            <IconButton
              icon={isRemoving ? "loader-circle" : "trash-2"}
              label="Remove download"
              aria-label={`Remove download of ${row.displayName}`}
              className={isRemoving ? "busy" : ""}
              disabled={isRemoving}
              onClick={onRemove}
            />
          )}
          {canDownload && (
            <Button
              aria-label={`Download ${row.displayName}`}
              disabled={isInstalling || isRemoving}
              onClick={onDownload}
            >
              {isInstalling && <Spinner />}
              Download
            </Button>
          )}
        </span>
      </div>
    </li>
  );
}

/**
 * The default covers a row that is marked as installing before its record has any progress, which
 * reads "Downloading 0%". The number is taken as a percentage already, so 41.6 gives "Downloading
 * 42%".
 */
function statusText({ status }: InstrumentRowState, progress = 0): string {
  if (status === "installing") return `Downloading ${Math.round(progress)}%`;
  if (status === "installed") return "Installed";
  return status === "broken" ? "Needs repair" : "Not installed";
}
