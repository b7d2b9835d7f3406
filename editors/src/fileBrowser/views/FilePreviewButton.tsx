/*
 * Draws a file row's preview button, whose icon, label and classes follow the preview state that
 * it is given. It keeps no state: a click puts the focus on the surrounding row and hands that row
 * to onToggle, and the next preview passed in shows what came of it.
 */
import { Icon, type IconName, Spinner } from "@corvane/page/ui";
import type { FilePreviewSnapshot } from "../preview/filePreviewPlayer.ts";
import { previewButtonLabel } from "../preview/previewFailures.ts";
import type { FileBrowserRow } from "../state/browserRows.ts";

interface FilePreviewButtonProps {
  readonly row: FileBrowserRow;
  readonly preview: Pick<FilePreviewSnapshot, "state" | "error">;
  readonly selected: boolean;
  readonly onToggle: (row: FileBrowserRow) => void;
}

/**
 * Loading is left out because a spinner is drawn for it. With the Exclude type, the compiler asks
 * for an icon as soon as another state is added.
 */
const ICONS: Readonly<Record<Exclude<FilePreviewSnapshot["state"], "loading">, IconName>> = {
  idle: "play",
  playing: "square",
  error: "circle-alert",
};

/** Beside the name. The keyboard has keys of its own for it, so it isn't in the tab order. */
export function FilePreviewButton({ row, preview, selected, onToggle }: FilePreviewButtonProps) {
  // Any state but idle adds the class "stays", just as being selected does.
  const { state } = preview;
  const label = previewButtonLabel(row, preview);
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={label}
      title={label}
      className={`icon-btn small file-browser-play ${selected || state !== "idle" ? "stays" : ""} ${state}`}
      data-testid="file-browser-preview-button"
      data-preview-state={state}
      // The row keeps the focus, and no drag begins.
      onMouseDown={(event) => event.preventDefault()}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={(event) => {
        // The row's line listens for clicks too and would change the selection.
        event.stopPropagation();
        // The prevented mouse-down leaves the focus where it was, perhaps outside the list, so it
        // is given to the row here. The selector fits a tree item as well as an option of a list.
        event.currentTarget.closest<HTMLElement>("[role=treeitem], [role=option]")?.focus({ preventScroll: true });
        onToggle(row);
      }}
    >
      {state === "loading" ? <Spinner /> : <Icon name={ICONS[state]} size={14} />}
    </button>
  );
}
