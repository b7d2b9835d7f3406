/*
 * Lists the shortcuts by section, each with its label and its keys. The sections come from the
 * shared shortcut list, filtered by the feature flags, and the pointer gestures follow as a last
 * section made here. Each row's keys travel as one text, which is split into caps just before it
 * is shown.
 */
import { featureFlagsState } from "@corvane/page/flags";
import {
  buildShortcutHelpSections,
  formatGestureShortcut,
  Keycaps,
  type ShortcutHelpSection,
  splitShortcutAlternatives,
} from "@corvane/page/ui";
import { Fragment } from "react";
import "./shortcuts.css";

/** Every shortcut of the studio, and what the pointer does with a key held. */
export function KeyboardShortcutsHelp() {
  // The wider type allows a look-up by any flag's name. One that isn't there gives undefined and
  // counts as off.
  const flags: Readonly<Record<string, boolean>> = featureFlagsState((state) => state.flags);
  // Titles serve as React keys, and so do labels within a section, so neither may occur twice.
  const sections = [...buildShortcutHelpSections(undefined, (flag) => flags[flag] === true), scrollAndZoom()];
  return (
    <div className="shortcuts-help">
      {sections.map(({ title, rows }) => (
        <section key={title} aria-label={title}>
          <h3>{title}</h3>
          <ul>
            {rows.map(({ label, keys }) => (
              <li key={label}>
                <span className="grow cut">{label}</span>
                <ShortcutKeys keys={keys} />
              </li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}

/**
 * A function, so the gestures are formatted when the help is rendered and not when the module
 * loads.
 */
const scrollAndZoom = (): ShortcutHelpSection => ({
  title: "Scroll and zoom",
  rows: [
    { label: "Scroll sideways", keys: formatGestureShortcut("scroll-sideways") },
    { label: "Zoom displayed bars", keys: formatGestureShortcut("scroll-zoom") },
    {
      label: "Zoom the app",
      keys: `${formatGestureShortcut("app-zoom-in")} / ${formatGestureShortcut("app-zoom-out")}`,
    },
  ],
});

/** Reads aloud as one text, and is seen as one cap a key. */
export function ShortcutKeys({ keys }: { keys: string }) {
  // The caps are hidden from screen readers, or the keys would be read twice. "or" stands before
  // each alternative but the first, so three of them have two.
  return (
    <>
      <span className="studio-unseen">{keys}</span>
      <span aria-hidden="true" className="shortcuts-keys">
        {splitShortcutAlternatives(keys).map((caps, index) => (
          <Fragment key={caps.join("+")}>
            {index > 0 && "or"}
            <Keycaps keys={caps} />
          </Fragment>
        ))}
      </span>
    </>
  );
}
