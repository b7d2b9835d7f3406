/*
 * Offers a menu with two ways to add something to the message: choosing files or recording MIDI.
 * Choosing files clicks a hidden file input, whose change event passes the files to the caller;
 * recording is handed straight to the caller. Both rows close the menu themselves through the
 * function that AnchoredMenu gives them.
 */
import { Icon, MENU_ITEM_ICON_CLASS, menuItemClassName } from "@corvane/page/ui";
import { useRef } from "react";
import { ATTACHMENT_FILE_ACCEPT } from "../../transcript/attachments/attachmentTexts.ts";
import { AnchoredMenu } from "../AnchoredMenu.tsx";

interface ComposerAttachMenuProps {
  /**
   * Disables the button that opens the menu, not the rows in it.
   */
  readonly disabled?: boolean;
  /**
   * Not called when no file was chosen, so the list has at least one.
   */
  readonly onAttachFiles: (files: readonly File[]) => void;
  readonly onRecordMidi: () => void;
}

export function ComposerAttachMenu({ disabled, onAttachFiles, onRecordMidi }: ComposerAttachMenuProps) {
  // The input stands beside the menu and not in it: the rows are removed on closing, while the
  // input has to remain until the files are chosen.
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <AnchoredMenu
        label="Attach or record"
        title="Attach or record"
        side="above"
        className="icon-btn"
        disabled={disabled}
        face={<Icon name="paperclip" />}
      >
        {(close) => (
          <>
            <button
              type="button"
              role="menuitem"
              tabIndex={-1}
              className={menuItemClassName()}
              onClick={() => {
                close();
                // Called directly in the click handler, because browsers open a file dialog only
                // in response to something the user does.
                picker.current?.click();
              }}
            >
              <Icon name="paperclip" size={14} className={MENU_ITEM_ICON_CLASS} />
              Attach files…
            </button>
            <button
              type="button"
              role="menuitem"
              tabIndex={-1}
              className={menuItemClassName()}
              onClick={() => {
                // Only sets state and returns at once, so the recording doesn't wait for the menu
                // to go.
                close();
                onRecordMidi();
              }}
            >
              <Icon name="keyboard-music" size={14} className={MENU_ITEM_ICON_CLASS} />
              Record MIDI
            </button>
          </>
        )}
      </AnchoredMenu>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        accept={ATTACHMENT_FILE_ACCEPT}
        onChange={({ target }) => {
          // Copied into an array first, since clearing the input's value below empties its file
          // list too.
          const files = [...(target.files ?? [])];
          // Otherwise the same file couldn't be chosen again.
          target.value = "";
          if (files.length > 0) onAttachFiles(files);
        }}
      />
    </>
  );
}
