/*
 * Draws the plain controls as specimens: tables that cross each kind of button with its states,
 * then groups of choices, fields, toggles, rows and waiting signs. A held state is written as an
 * attribute (`data-state`, `disabled`, `aria-pressed`), so it shows without a pointer or focus.
 * Where a control answers the user, the component around it keeps the value in its own `useState`
 * and hands it back as a prop. The components share no state, only the two constant lists below,
 * whose order has to agree with each other and with the cells the tables write.
 */
import { type CSSProperties, useState } from "react";
import { trackStyle } from "../../theme/index.ts";
import type { IconName } from "../../ui/index.ts";
import {
  Button,
  type ButtonVariant,
  Checkbox,
  Icon,
  IconButton,
  RangeSlider,
  SegmentedControl,
  SelectField,
  Spinner,
  Switch,
  Tabs,
} from "../../ui/index.ts";

// `data-state` says which state to force on an element for a picture.
const STATES = [undefined, "hover", "focus-visible", "active"];
/**
 * The empty title stands above the row names, the next four follow STATES in order, and "Disabled"
 * belongs to a cell that each table writes by hand after the mapped ones. A state added to one
 * list but not the other shifts the titles off their columns. The titles are also React keys, so
 * they must stay distinct.
 */
const HEADS = ["", "Default", "Hover", "Focus", "Pressed", "Disabled"];

/**
 * Each row has one name cell, four cells from STATES and one disabled cell, which makes the six
 * columns of HEADS. The Busy row fills the same width with its name and a cell that spans five, so
 * a further column means raising that `colSpan` too.
 */
export function Buttons() {
  // The tuple type keeps the second entry a `ButtonVariant`; without it the literals would widen
  // to `string` and not fit the `variant` prop. The icon is optional, so the first four rows
  // destructure it as undefined. The name is the row key because "secondary" occurs twice.
  const rows: [string, ButtonVariant, string, IconName?][] = [
    ["Standard", "secondary", "Undo turn"],
    ["Primary", "primary", "Save"],
    ["Quiet", "ghost", "Reject"],
    ["Danger", "destructive", "Remove effect"],
    ["With icon", "secondary", "Pencil tool", "pencil"],
  ];
  // The first entry of STATES is undefined, and React takes an undefined key as no key at all, so
  // `state ?? ""` gives that cell a key of its own.
  return (
    <table>
      <tbody>
        <tr>
          {HEADS.map((head) => (
            <th key={head}>{head}</th>
          ))}
        </tr>
        {rows.map(([name, variant, text, icon]) => (
          <tr key={name}>
            <td className="label">{name}</td>
            {STATES.map((state) => (
              <td key={state ?? ""}>
                <Button variant={variant} icon={icon} data-state={state}>
                  {text}
                </Button>
              </td>
            ))}
            <td>
              <Button variant={variant} icon={icon} disabled title="Select notes first">
                {text}
              </Button>
            </td>
          </tr>
        ))}
        <tr>
          <td className="label">Busy</td>
          <td colSpan={5}>
            <Button isBusy>Publishing…</Button>
          </td>
        </tr>
      </tbody>
    </table>
  );
}

/**
 * The table works like the one in Buttons, with a seventh column for the pressed look. That title
 * is added to a spread copy, so HEADS itself stays at six for the other table. Below it, the
 * letter buttons can be pressed in any combination, while the swatches allow one at a time.
 */
export function IconButtons() {
  // `as const` keeps each size and icon name a literal type, so they can be checked against the
  // props of IconButton instead of widening to `string`.
  const rows = [
    ["28 bar", "bar", "folder-tree", "File browser (Ctrl+Alt+B)"],
    ["24 toolbar", "toolbar", "undo-2", "Undo (⌘Z)"],
    ["20 row", "row", "ellipsis", "More"],
  ] as const;
  // Holds the names of the pressed buttons, so all three start pressed. The array is replaced and
  // not changed in place, since React compares state by identity.
  const [on, setOn] = useState<readonly string[]>(["record", "mute", "solo"]);
  // Removes a name that is present and appends one that is not, so no name occurs twice. Toggling
  // "mute" turns record, mute, solo into record, solo; toggling it again gives record, solo, mute.
  // The changed order does not matter, because the list is only asked whether it includes a name.
  const toggle = (name: string) => setOn(on.includes(name) ? on.filter((each) => each !== name) : [...on, name]);
  // A single index instead of a list, so choosing one swatch releases the one before. It has to be
  // one of 0 to 7 for a swatch to show as pressed.
  const [color, setColor] = useState(2);
  // The letter buttons show only the first letter of their name, "R" for "record", so `aria-label`
  // carries the whole word. The `!` rests on the names not being empty.
  return (
    <div className="stack">
      <table>
        <tbody>
          <tr>
            {[...HEADS, "On"].map((head) => (
              <th key={head}>{head}</th>
            ))}
          </tr>
          {rows.map(([name, size, icon, label]) => (
            <tr key={name}>
              <td className="label">{name}</td>
              {STATES.map((state) => (
                <td key={state ?? ""}>
                  <IconButton icon={icon} size={size} label={label} data-state={state} />
                </td>
              ))}
              <td>
                <IconButton icon={icon} size={size} label={label} disabled />
              </td>
              <td>
                <IconButton icon={icon} size={size} label={label} aria-pressed />
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      <div className="flow">
        {["record", "mute", "solo"].map((name) => (
          <button
            key={name}
            type="button"
            className={`rms ${name}`}
            aria-label={name}
            aria-pressed={on.includes(name)}
            onClick={() => toggle(name)}
          >
            {name[0]!.toUpperCase()}
          </button>
        ))}
        {[0, 1, 2, 3, 4, 5, 6, 7].map((index) => (
          <button
            key={index}
            type="button"
            className="swatch"
            aria-label={`Color ${index}`}
            aria-pressed={index === color}
            style={trackStyle(index)}
            onClick={() => setColor(index)}
          />
        ))}
      </div>
    </div>
  );
}

/**
 * Three single-choice groups, each a loop of its own: the control reports a value, the setter
 * stores it, and it returns as `value`. "Mix" shows a disabled option among live ones. The `pick`
 * buttons at the end have no handlers; their looks come from `data-state` and `aria-expanded`
 * alone.
 */
export function Choices() {
  // Has to equal the `value` of one of the options. The type is inferred as plain `string`, so the
  // compiler would not notice a starting value that matches none of them.
  const [view, setView] = useState("arrange");
  // The options of this group are made from their values, so "lp" is stored and "LP" is shown.
  const [filter, setFilter] = useState("lp");
  const [tab, setTab] = useState("voice");
  return (
    <div className="stack">
      <SegmentedControl
        label="View"
        className="bar"
        value={view}
        onChange={setView}
        options={[
          { value: "arrange", label: "Arrange" },
          { value: "changes", label: "Changes" },
          { value: "mix", label: "Mix", disabled: true },
          { value: "clip", label: "Clip" },
        ]}
      />
      <SegmentedControl
        label="Filter"
        className="small"
        value={filter}
        onChange={setFilter}
        options={["lp", "hp", "bp"].map((value) => ({ value, label: value.toUpperCase() }))}
      />
      <div style={{ display: "flex", height: 30 }}>
        <Tabs
          label="Synth"
          value={tab}
          onChange={setTab}
          options={[
            { value: "voice", label: "Voice" },
            { value: "modulation", label: "Modulation" },
          ]}
        />
      </div>
      <div className="flow">
        <button type="button" className="pick">
          Grid <b>1/16</b>
          <Icon name="chevron-down" size={12} />
        </button>
        <button type="button" className="pick" data-state="hover">
          Plate
          <Icon name="chevron-down" size={12} />
        </button>
        <button type="button" className="pick" aria-expanded>
          View
          <Icon name="chevron-down" size={12} />
        </button>
      </div>
    </div>
  );
}

/**
 * The inputs use `defaultValue`, so the browser keeps the text and typing works without state;
 * `value` without a handler would hold the text fixed. The error look is fixed as well:
 * `aria-invalid` and the note below are written out, and no check of the name runs.
 */
export function Fields() {
  return (
    <div className="stack">
      <label className="field">
        <Icon name="search" size={14} />
        <input placeholder="Search settings" aria-label="Search" />
      </label>
      <label className="field">
        <input defaultValue="Second verse" aria-label="Name" />
      </label>
      <label className="field">
        <input defaultValue="Read only" aria-label="Fixed" disabled />
      </label>
      <div style={{ width: "100%" }}>
        <label className="field">
          <input defaultValue="Drums" aria-label="Track" aria-invalid />
        </label>
        <p className="field-note error">A track named "Drums" already exists.</p>
      </div>
    </div>
  );
}

/**
 * Live controls beside ones that hold still. A control with a constant value and an empty
 * `onChange` is given the same value again after a press, so its look stays for the picture.
 */
export function Toggles() {
  const [isOn, setOn] = useState(true);
  const [isChecked, setChecked] = useState(true);
  // No `min` or `max` is passed with this value, so the slider works in its default range. The
  // `output` prints the number unrounded, which shows exactly what the slider reported.
  const [value, setValue] = useState(0.62);
  // The "Silent" slider has `min`, `max` and `value` all at 3, a range without width. A position
  // worked out as (value - min) / (max - min) would be 0 / 0 there, so this specimen shows how the
  // slider copes with that case.
  return (
    <div className="stack">
      <div className="flow">
        <Switch label="Off" checked={false} onChange={() => {}} />
        <Switch label="Follow playback" checked={isOn} onChange={setOn} />
        <Switch label="Disabled" checked={false} disabled onChange={() => {}} />
      </div>
      <div className="flow">
        <Checkbox label="Off" checked={false} onChange={() => {}} />
        <Checkbox label="Don't show again" checked={isChecked} onChange={setChecked} />
        <i className="dot on" />
        <i className="dot" />
      </div>
      <div className="flow" style={{ gap: 16 }}>
        <span style={{ width: 88 }}>
          <RangeSlider label="Volume" value={value} onChange={setValue} />
        </span>
        <span style={{ width: 88 }}>
          <RangeSlider label="Silent" value={3} min={3} max={3} onChange={() => {}} />
        </span>
        <output>{value}</output>
      </div>
    </div>
  );
}

/**
 * Fixed markup without handlers: each of the first four buttons holds one look of the same row.
 * The selected one is marked by `aria-current`, which React writes out as "true", while hover and
 * focus are forced through `data-state`.
 */
export function Rows() {
  return (
    <div className="stack">
      <div style={{ width: "100%" }}>
        <button type="button" className="row">
          <Icon name="folder" size={14} />
          Default
        </button>
        <button type="button" className="row" data-state="hover">
          <Icon name="folder" size={14} />
          Hover
        </button>
        <button type="button" className="row" aria-current>
          <Icon name="folder-open" size={14} />
          Selected
        </button>
        <button type="button" className="row ring-in" data-state="focus-visible">
          <Icon name="folder" size={14} />
          Focus
        </button>
      </div>
      <button type="button" className="option">
        <span className="grow">
          Keep local changes
          <small>Re-apply your local changes on top of the cloud version.</small>
        </span>
        <Icon name="chevron-right" size={14} />
      </button>
      <button type="button" className="option quiet">
        <Icon name="fx-limiter" />
        <span className="grow">
          Limiter
          <small>Peak protection at the end of the insert chain.</small>
        </span>
      </button>
      <p>
        <span className="label">No account? </span>
        <button type="button" className="link">
          Create one
        </button>
      </p>
    </div>
  );
}

/**
 * `Array.from` walks the string character by character, so its nine digits become nine `i`
 * elements, with the digit as the key. Adding or removing a character changes the number of
 * pixels.
 */
export function Waiting() {
  // `--at` and `--accent` are custom properties, which `CSSProperties` does not list, hence the
  // cast. React adds no "px" to a custom property, so 0.34 reaches the stylesheet as a bare
  // number. It is written separately from the "4/12" text, so a change to one does not move the
  // other.
  return (
    <div className="stack">
      <div className="flow" style={{ color: "var(--agent-text-2)" }}>
        <span className="pixels">
          {Array.from("012345678", (key) => (
            <i key={key} />
          ))}
        </span>
        Editing RavoScript...
      </div>
      <div className="flow" style={{ color: "var(--agent-text-2)" }}>
        <Spinner />
        Preparing audio…
      </div>
      <div className="wait" style={{ height: 44 }} />
      <div className="card" style={{ padding: 12 }}>
        <div className="strong">Starter pack</div>
        <p className="label" style={{ margin: "4px 0 10px" }}>
          4/12 installed · downloading Upright Piano
        </p>
        <div className="progress" style={{ "--at": 0.34, "--accent": "var(--agent-text-1)" } as CSSProperties} />
      </div>
    </div>
  );
}

/**
 * One settings row for each kind of control. Only the count-in keeps state here: the switch is
 * held on, and the select and the number input leave their value to the browser.
 */
export function Settings() {
  // The value is the index of a label, taken from the second argument of `map`: "Off" is 0, "1
  // bar" is 1 and "2 bars" is 2, so 1 starts on "1 bar". Reordering the labels changes what each
  // number means.
  const [countIn, setCountIn] = useState(1);
  return (
    <div className="card">
      <div className="setting">
        <div>
          Follow playback
          <p>Keep the playhead in view while the song plays.</p>
        </div>
        <div className="do">
          <Switch label="Follow playback" checked onChange={() => {}} />
        </div>
      </div>
      <div className="setting">
        <div>
          Count-in
          <p>Clicks before a recording starts.</p>
        </div>
        <div className="do">
          <SegmentedControl
            label="Count-in"
            value={countIn}
            onChange={setCountIn}
            options={["Off", "1 bar", "2 bars"].map((label, value) => ({ value, label }))}
          />
        </div>
      </div>
      <div className="setting">
        <div>
          Output device
          <p>Where you hear the song.</p>
        </div>
        <div className="do">
          <SelectField aria-label="Output device">
            <option>Built-in speakers</option>
            <option>Headphones</option>
          </SelectField>
        </div>
      </div>
      <div className="setting">
        <div>Text size</div>
        <div className="do">
          <label className="field" style={{ width: 72 }}>
            <input type="number" defaultValue={13} aria-label="Text size" />
            <span className="unit">px</span>
          </label>
        </div>
      </div>
    </div>
  );
}
