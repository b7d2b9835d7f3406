/*
 * Draws the row of one preset in one of three states: the plain row with a menu of actions, the
 * same row with the menu replaced by two buttons that confirm or cancel deletion, or a form for a
 * new name. The state comes in through the props, and presses and typed text go back out through
 * the callbacks; only whether the menu is open is kept here. The form takes precedence, so nothing
 * of the plain row is drawn while a name is being typed.
 */
import { Button } from "@corvane/page/ui";
import { USER_PRESET_NAME_MAX_LENGTH } from "@corvane/sound-catalog";
import { useState } from "react";
import { InstrumentOptionRow, type InstrumentOptionRowProps, preventDefault } from "./InstrumentOptionRow.tsx";
import { UserPresetActionsMenu } from "./UserPresetActionsMenu.tsx";

/**
 * Left out are the props that this row sets itself, and the two download actions, which it doesn't
 * offer.
 */
type SharedProps = Omit<
  InstrumentOptionRowProps,
  "isActionBusy" | "onDownload" | "onRemove" | "extraActions" | "actionsAlwaysVisible"
>;

interface UserPresetOptionRowProps extends SharedProps {
  /** Something is being done with the preset. */
  readonly busy: boolean;
  readonly renaming: boolean;
  readonly renameValue: string;
  readonly confirmingDelete: boolean;
  readonly onRenameValueChange: (name: string) => void;
  readonly onRenameStart: () => void;
  readonly onRenameSubmit: () => void;
  readonly onRenameCancel: () => void;
  readonly onDuplicate: () => void;
  readonly onExport: () => void;
  readonly onDeleteRequest: () => void;
  readonly onDeleteConfirm: () => void;
  readonly onDeleteCancel: () => void;
}

export function UserPresetOptionRow(props: UserPresetOptionRowProps) {
  const { busy, confirmingDelete, ...row } = props;
  // The hook has to stay above the early return for renaming, because React needs the same hooks
  // in the same order on each render.
  const [isMenuOpen, setMenuOpen] = useState(false);
  if (props.renaming) return <RenameForm {...props} />;
  // Tab reaches these buttons in the active row alone; in other rows they still answer to the
  // mouse.
  const tabIndex = row.isActive ? 0 : -1;
  return (
    <InstrumentOptionRow
      {...row}
      isActionBusy={busy}
      actionsAlwaysVisible={isMenuOpen || confirmingDelete}
      extraActions={
        confirmingDelete ? (
          <>
            <Button
              variant="destructive"
              size="row"
              disabled={busy}
              tabIndex={tabIndex}
              onMouseDown={preventDefault}
              onClick={row.onDeleteConfirm}
            >
              Confirm delete
            </Button>
            <Button
              variant="ghost"
              size="row"
              tabIndex={tabIndex}
              onMouseDown={preventDefault}
              onClick={row.onDeleteCancel}
            >
              Cancel
            </Button>
          </>
        ) : (
          <UserPresetActionsMenu
            presetName={row.option.label}
            disabled={busy}
            tabIndex={tabIndex}
            onRename={row.onRenameStart}
            onDuplicate={row.onDuplicate}
            onExport={row.onExport}
            onDelete={row.onDeleteRequest}
            onOpenChange={setMenuOpen}
          />
        )
      }
    />
  );
}

function RenameForm({ option, busy, renameValue, ...handlers }: UserPresetOptionRowProps) {
  // A name of spaces alone trims to nothing and can't be saved. The text itself isn't trimmed
  // here; that is left to whoever handles the submission.
  const canSave = renameValue.trim() !== "" && !busy;
  return (
    <form
      className="sound-rename"
      data-instrument-option-row={option.id}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        if (canSave) handlers.onRenameSubmit();
      }}
    >
      <span className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: the user has just asked to type here.
          autoFocus
          aria-label={`Rename ${option.label}`}
          maxLength={USER_PRESET_NAME_MAX_LENGTH}
          value={renameValue}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => handlers.onRenameValueChange(currentTarget.value)}
        />
      </span>
      <Button type="submit" size="toolbar" disabled={!canSave}>
        Save
      </Button>
      <Button variant="ghost" size="toolbar" onClick={handlers.onRenameCancel}>
        Cancel
      </Button>
    </form>
  );
}
