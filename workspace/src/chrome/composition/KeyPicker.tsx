/*
 * Shows the project's key and scale on a button that opens a popover with two selects. The popover
 * is drawn in a portal, so its place is measured from the button at each opening. The selects keep
 * no state: a choice is queued with the project's settings updater, and the new value returns
 * through the props. The options component at the end also serves the meter field.
 */
import { KEY_NAMES, SCALES } from "@corvane/editors/music";
import { projectSettingsUpdater } from "@corvane/page/project/read";
import { Icon, SelectField, ThemedPortal, useDismissOnOutsidePress, useReturnFocus } from "@corvane/page/ui";
import { useLayoutEffect, useRef, useState } from "react";
import { keyTexts } from "./compositionTexts.ts";

const GAP_PX = 8;
const MINIMUM_WIDTH_PX = 200;
const SCALE_NAMES = SCALES.map(({ name }) => name);

interface KeyPickerProps {
  readonly projectId: string;
  readonly musicalKey: string;
  readonly scale: string;
}

export function KeyPicker({ projectId, musicalKey, scale }: KeyPickerProps) {
  const button = useRef<HTMLButtonElement>(null);
  const popover = useRef<HTMLDivElement>(null);
  // Null means closed, so an open popover can't be without a position.
  const [place, setPlace] = useState<{ left: number; top: number; minWidth: number } | null>(null);
  const isOpen = place !== null;
  // The button counts as inside. Otherwise pressing it would dismiss the popover, and the click
  // that follows would open it again.
  useDismissOnOutsidePress(isOpen, () => setPlace(null), [button, popover]);
  useReturnFocus(isOpen, popover);
  // It lies behind everything else on the page, where Tab would come to it last.
  useLayoutEffect(() => {
    // Takes the first select, which is the key. The page stays where it is while the focus moves.
    if (isOpen) popover.current?.querySelector("select")?.focus({ preventScroll: true });
  }, [isOpen]);
  const { label, tooltip } = keyTexts(musicalKey, scale);

  function toggle() {
    const bounds = button.current?.getBoundingClientRect();
    // The same button closes an open popover.
    if (place || !bounds) return setPlace(null);
    // At least 200 wide, and never narrower than the button. A button 120 wide whose lower edge is
    // at 40 gives a popover 200 wide at top 48; a button 260 wide gives 260.
    const minWidth = Math.max(MINIMUM_WIDTH_PX, bounds.width);
    setPlace({ left: bounds.left, top: bounds.bottom + GAP_PX, minWidth });
  }

  return (
    <>
      <button
        ref={button}
        type="button"
        className="comp comp-key"
        title={tooltip}
        aria-expanded={isOpen}
        aria-haspopup="dialog"
        disabled={!projectId}
        onClick={toggle}
      >
        <span className="comp-word">Key</span>
        <b className="cut">{label}</b>
        <Icon name="chevron-down" size={12} />
      </button>
      {place && (
        <ThemedPortal>
          <div
            ref={popover}
            role="dialog"
            aria-label="Key and scale"
            className="agent-pop-in float popup key-popover"
            style={place}
          >
            <div>
              <span className="label">Key</span>
              <SelectField
                data-testid="studio-key-select"
                aria-label="Key"
                value={musicalKey}
                onChange={(event) => projectSettingsUpdater(projectId).queueKeyUpdate(event.target.value)}
              >
                <Options values={KEY_NAMES} current={musicalKey} />
              </SelectField>
            </div>
            <div>
              <span className="label">Scale</span>
              <SelectField
                data-testid="studio-scale-select"
                aria-label="Scale"
                value={scale}
                onChange={(event) => projectSettingsUpdater(projectId).queueScaleUpdate(event.target.value)}
              >
                <Options values={SCALE_NAMES} current={scale} />
              </SelectField>
            </div>
          </div>
        </ThemedPortal>
      )}
    </>
  );
}

/** A project can have a value that isn't offered here. It is shown, and stays until another one is chosen. */
export function Options({ values, current }: { readonly values: readonly string[]; readonly current: string }) {
  // Put in front when it is missing from the list, since a select can't show a value that has no
  // option. With C and D offered and H current, the options are H, C, D. A value already offered
  // isn't added again, which would also double its React key.
  const all = values.includes(current) ? values : [current, ...values];
  return all.map((value) => (
    <option key={value} value={value}>
      {value}
    </option>
  ));
}
