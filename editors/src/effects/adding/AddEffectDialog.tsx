/*
 * A modal list in which an effect is searched for and picked by keyboard or pointer. The typed
 * text filters the options group by group, and the flattened result is the order in which the
 * arrow keys move. The active row is worked out on each render from a remembered label, so it
 * stays valid as the list shrinks. Arrow keys move that row and not the focus, which is why the
 * input names it through aria-activedescendant. The dialog only reports the choice; adding the
 * effect and closing are up to the caller.
 */
import "./adding.css";
import { Icon, Keycaps, Modal, ModalBackdrop } from "@corvane/page/ui";
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { type CSSProperties, Fragment, type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from "react";
import {
  ADD_EFFECT_GROUPS,
  ADD_EFFECT_OPTIONS,
  type AddEffectOption,
  matchesEffectSearch,
} from "./addEffectOptions.ts";

const HINTS = [
  [["↑", "↓"], "Navigate"],
  [["↵"], "Add"],
  [["Esc"], "Close"],
] as const;

interface AddEffectDialogProps {
  readonly insertOrder: readonly TrackEffectKind[];
  readonly effectAccents: Readonly<Record<TrackEffectKind, string>>;
  readonly onClose: () => void;
  readonly onSelect: (option: AddEffectOption) => void;
}

export function AddEffectDialog({ insertOrder, effectAccents, onClose, onSelect }: AddEffectDialogProps) {
  const [typed, setTyped] = useState("");
  // A label and not an effect kind, because one kind can be offered twice: "Flanger" is a second
  // offer of the chorus.
  const [activeLabel, setActiveLabel] = useState<string>();
  const titleId = useId();
  const listId = useId();
  const optionId = ({ label }: AddEffectOption) => `${listId}${label}`;
  const search = useRef<HTMLInputElement>(null);
  const activeRow = useRef<HTMLButtonElement>(null);

  const query = typed.trim();
  // A group without a match is dropped as a whole, so that no heading stands over nothing.
  const groups = ADD_EFFECT_GROUPS.map((name) => ({
    name,
    options: ADD_EFFECT_OPTIONS.filter((option) => option.group === name && matchesEffectSearch(option, query)),
  })).filter(({ options }) => options.length > 0);
  const visible = groups.flatMap(({ options }) => options);
  // Falls back to the first row when the remembered one is filtered out, and is undefined when
  // nothing matches. The remembered label is kept, so its row is active again once the search lets
  // it back in.
  const active = visible.find(({ label }) => label === activeLabel) ?? visible[0];

  useLayoutEffect(() => search.current?.focus({ preventScroll: true }), []);
  // Runs after the rows are in place, when the ref already points to the new active row. The
  // options are the same objects on each render, so typing scrolls only if another row becomes
  // active.
  useLayoutEffect(() => {
    if (active) activeRow.current?.scrollIntoView({ block: "nearest" });
  }, [active]);

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && active) {
      // Keeps the arrow key from moving the caret in the search field.
      event.preventDefault();
      // Wraps at both ends. With 5 rows, up from the first gives -1 % 5 = -1, which at() reads as
      // the last row, and down from the last gives 5 % 5 = 0.
      setActiveLabel(visible.at((visible.indexOf(active) + step) % visible.length)!.label);
    } else if (event.key === "Enter" && event.target === search.current && active) {
      // The key belongs to whatever has the focus once the dialog is gone.
      event.preventDefault();
      // Reached only with the focus in the search field. On a focused row, Enter already clicks
      // the button, and selecting here too would report the option twice.
      onSelect(active);
    }
  }

  return (
    <Modal open onClose={onClose} aria-labelledby={titleId} onKeyDown={onKeyDown}>
      <ModalBackdrop onClose={onClose} />
      <div className="add-effect float agent-pop-in">
        <header>
          <h2 id={titleId}>Add effect</h2>
          <span className="field">
            <Icon name="search" size={14} />
            <input
              ref={search}
              role="combobox"
              aria-expanded="true"
              aria-controls={listId}
              aria-activedescendant={active && optionId(active)}
              aria-label="Search effects"
              placeholder="Search effects"
              autoComplete="off"
              spellCheck={false}
              value={typed}
              onChange={({ currentTarget }) => setTyped(currentTarget.value)}
            />
          </span>
        </header>
        <div id={listId} role="listbox" aria-label="Effects" className="scroll">
          {groups.length === 0 && <p>No effects match “{query}”.</p>}
          {groups.map(({ name, options }) => (
            <Fragment key={name}>
              <h3 role="presentation" className="menu-label">
                {name}
              </h3>
              {options.map((option) => (
                <button
                  key={option.label}
                  ref={option === active ? activeRow : undefined}
                  type="button"
                  role="option"
                  id={optionId(option)}
                  className="option quiet"
                  aria-selected={option === active}
                  onPointerMove={() => setActiveLabel(option.label)}
                  onClick={() => onSelect(option)}
                >
                  <Icon name={option.icon} />
                  <span className="grow">
                    {option.label}
                    <small className="cut">{option.description}</small>
                  </span>
                  {insertOrder.includes(option.key) && (
                    <span className="in-rack">
                      <i className="dot on" style={{ "--accent": effectAccents[option.key] } as CSSProperties} />
                      In rack
                    </span>
                  )}
                </button>
              ))}
            </Fragment>
          ))}
        </div>
        <footer>
          {HINTS.map(([keys, does]) => (
            <span key={does}>
              <Keycaps keys={keys} /> {does}
            </span>
          ))}
        </footer>
      </div>
    </Modal>
  );
}
