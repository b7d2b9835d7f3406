/*
 * Asks for a name and an optional category and hands them to the caller, which does the saving.
 * The form is mounted only while open is true, so each opening starts from the initial values
 * given then and forgets what was typed before. Closing is the caller's part too: after a confirm
 * the form stays until open turns false, which lets a failed save show its error beside the typed
 * name.
 */
import "../instruments.css";
import {
  Button,
  Modal,
  ModalBackdrop,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
  SelectField,
} from "@corvane/page/ui";
import {
  isSynthFactoryPresetCategory,
  SYNTH_FACTORY_PRESET_CATEGORY_LABEL,
  SYNTH_FACTORY_PRESET_CATEGORY_ORDER,
  type SynthFactoryPresetCategory,
  USER_PRESET_NAME_MAX_LENGTH,
} from "@corvane/sound-catalog";
import { useId, useState } from "react";

interface SavePresetDialogProps {
  readonly open: boolean;
  readonly title?: string;
  readonly confirmLabel?: string;
  readonly initialName: string;
  readonly initialCategory?: SynthFactoryPresetCategory;
  /**
   * Shown as an alert under the fields; null shows nothing.
   */
  readonly error: string | null;
  readonly busy?: boolean;
  readonly onCancel: () => void;
  /**
   * The category is undefined when the user leaves it at "None".
   */
  readonly onConfirm: (name: string, category: SynthFactoryPresetCategory | undefined) => void;
}

/** Asks what a sound that the user saves is called. */
export function SavePresetDialog({ open, ...dialog }: SavePresetDialogProps) {
  return open ? <OpenDialog {...dialog} /> : null;
}

/**
 * The heading carries this id and the modal takes its accessible name from it, so both must use
 * the same one.
 */
const TITLE_ID = "user-preset-save-title";

function OpenDialog(props: Omit<SavePresetDialogProps, "open">) {
  const { title = "Save preset", confirmLabel = "Save", error, busy = false, onCancel, onConfirm } = props;
  // The initial values are read once, at mounting. Later changes of these props don't overwrite
  // what the user has typed.
  const [name, setName] = useState(props.initialName);
  const [category, setCategory] = useState(props.initialCategory);
  const categoryId = useId();
  // A name of spaces alone counts as empty, and busy keeps a second save from starting while one
  // is running.
  const canSave = name.trim() !== "" && !busy;
  return (
    <Modal open onClose={onCancel} zIndex="confirm" aria-labelledby={TITLE_ID}>
      <ModalBackdrop onClose={onCancel} />
      <ModalViewport>
        <ModalPanel>
          <ModalHeader title={title} titleId={TITLE_ID} />
          <form
            className="save-preset"
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load the page anew.
              event.preventDefault();
              // The handler checks the same condition as the button. The name goes out trimmed, so
              // " Bass " is saved as "Bass".
              if (canSave) onConfirm(name.trim(), category);
            }}
          >
            <label>
              Name
              <span className="field">
                <input
                  // biome-ignore lint/a11y/noAutofocus: the dialog was opened to type a name.
                  autoFocus
                  maxLength={USER_PRESET_NAME_MAX_LENGTH}
                  value={name}
                  onFocus={({ currentTarget }) => currentTarget.select()}
                  onChange={({ currentTarget }) => setName(currentTarget.value)}
                />
              </span>
            </label>
            <label htmlFor={categoryId}>
              Category
              <SelectField
                id={categoryId}
                value={category ?? ""}
                onChange={({ currentTarget: { value } }) =>
                  setCategory(isSynthFactoryPresetCategory(value) ? value : undefined)
                }
              >
                <option value="">None</option>
                {SYNTH_FACTORY_PRESET_CATEGORY_ORDER.map((each) => (
                  <option key={each} value={each}>
                    {SYNTH_FACTORY_PRESET_CATEGORY_LABEL[each]}
                  </option>
                ))}
              </SelectField>
            </label>
            {error && (
              <p role="alert" className="field-note error">
                {error}
              </p>
            )}
            <ModalFooter>
              <Button onClick={onCancel}>Cancel</Button>
              <Button type="submit" variant="primary" disabled={!canSave}>
                {confirmLabel}
              </Button>
            </ModalFooter>
          </form>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}
