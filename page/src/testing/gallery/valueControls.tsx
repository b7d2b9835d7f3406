// biome-ignore-all lint/a11y/useSemanticElements: the matrix is laid out as a grid, not as a table.
import { type ReactNode, useRef, useState } from "react";
import { trackColorHex } from "../../theme/index.ts";
import {
  ATTACK_SCALE,
  ControlBar,
  ControlCell,
  CUTOFF_SCALE,
  DetailEmptyTabState,
  EditGestureContext,
  formatEnvelopeTime,
  formatFrequency,
  InspectorActionButton,
  InspectorField,
  InspectorHeaderAction,
  InspectorSection,
  InspectorSelectField,
  LevelSwitch,
  ModMatrixCell,
  ModMeter,
  ModuleSurface,
  OscillatorSwitch,
  ParamValueControl,
  PowerToggle,
  RackDropdown,
  SampleWell,
  ScrubValueField,
  SegmentedGroup,
  SegmentedTabs,
  useAnchoredPopupPosition,
  WaveformMorphControl,
} from "../../ui/values/index.ts";

/**
 * Rounds to two decimals at most and drops trailing zeros, so 0.126 becomes "0.13",
 * 0.30000000000000004 becomes "0.3" and 2400 stays "2400". This keeps floating-point noise out of
 * the logs.
 */
const two = (value: number) => String(Math.round(value * 100) / 100);

/** Parameters of an effect, and what a drag of the first one reports. */
export function RackValues() {
  const [log, setLog] = useState<readonly string[]>([]);
  // The updater form appends to the newest list, so several lines written during one event all
  // arrive, in order.
  const write = (line: string) => setLog((lines) => [...lines, line]);
  // Stored as a fraction and shown times 100, so 0.3 reads "30 ms". A typed number takes the way
  // back: 45 is divided by 100 and stored as 0.45.
  const [attack, setAttack] = useState(0.3);
  const [mix, setMix] = useState(0.24);
  // A fraction whose middle, 0.5, is 0 dB. 0.72 gives (0.72 - 0.5) * 24 = 5.28, shown as "5.3 dB",
  // and a typed 5.28 returns as 5.28 / 24 + 0.5 = 0.72. The ends 0 and 1 are -12 and 12, so the
  // factor 24, the limits and the way back have to change together.
  const [gain, setGain] = useState(0.72);
  const [mode, setMode] = useState(0);
  // Spread before the other props, so a control can override it: "Damping" sets `enabled={false}`
  // afterwards. With the spread last, it would be enabled again.
  const common = { accent: trackColorHex(2), enabled: true };
  // The last dropdown has an empty option list, so no option can match its value; it shows the
  // control with nothing to choose.
  return (
    <div style={{ width: 280 }}>
      <div style={{ display: "grid", gridTemplateColumns: "repeat(3, 1fr)", gap: "4px 0", margin: "0 -8px" }}>
        <ScrubValueField
          {...common}
          label="Attack"
          ariaLabel="Compressor attack"
          value={attack}
          valueLabel={`${Math.round(attack * 100)} ms`}
          numericValue={attack * 100}
          numericMax={100}
          numericStep={1}
          defaultValue={0.5}
          onExactValue={(value) => setAttack(value / 100)}
          onDragStart={(value) => write(`start ${two(value)}`)}
          onChange={(value) => {
            // The state has to be set as well as logged, or the field would be handed its old
            // value again. A drag from 0.3 to 0.35 can leave "start 0.3 0.35 end 0.35" in the log,
            // whereas `onExactValue` stores a typed number without writing a line.
            setAttack(value);
            write(two(value));
          }}
          onDragEnd={(value) => write(`end ${two(value)}`)}
        />
        <ScrubValueField
          {...common}
          label="Mix"
          ariaLabel="Reverb mix"
          value={mix}
          valueLabel={`${Math.round(mix * 100)}%`}
          automationActive
          onChange={setMix}
        />
        <ScrubValueField
          {...common}
          label="Gain"
          ariaLabel="EQ gain"
          value={gain}
          valueLabel={`${((gain - 0.5) * 24).toFixed(1)} dB`}
          numericValue={(gain - 0.5) * 24}
          numericMin={-12}
          numericMax={12}
          onChange={setGain}
          onExactValue={(value) => setGain(value / 24 + 0.5)}
        />
        <ScrubValueField
          {...common}
          enabled={false}
          label="Damping"
          ariaLabel="Reverb damping"
          value={0.5}
          valueLabel="6k"
          onChange={() => {}}
        />
        <RackDropdown
          {...common}
          label="Mode"
          ariaLabel="Delay mode"
          value={mode}
          options={[
            { value: 0, label: "Stereo" },
            { value: 1, label: "Ping-Pong" },
          ]}
          onChange={(value) => {
            setMode(value);
            write(`mode ${value}`);
          }}
        />
        <RackDropdown {...common} label="Route" ariaLabel="Route" value="" options={[]} onChange={() => {}} />
      </div>
      <output data-testid="rack-log">{log.join(" ")}</output>
    </div>
  );
}

/** Half of a synthesizer, and how its track's gesture is bracketed. */
export function InstrumentValues() {
  // Takes the words of the gesture and the value changes in the order they are called, so it shows
  // whether the changes fall between "begin" and "commit".
  const [log, setLog] = useState<readonly string[]>([]);
  // Built in the initializer, so the context value stays the same object across renders. A new one
  // each time would render every reader of the context again on each logged line. Keeping it is
  // possible because the functions use only `setLog`, which React keeps stable, and no state of a
  // particular render.
  const [gesture] = useState(() => {
    // Calling `write` logs nothing yet; it returns the function that will, so `begin`, `commit`
    // and `cancel` each carry their own word.
    const write = (line: string) => () => setLog((lines) => [...lines, line]);
    return { begin: write("begin"), commit: write("commit"), cancel: write("cancel") };
  });
  // One object for all the numbers, so `set` can address them by name. Each entry has to be a
  // number, because `set` accepts any key with a number. Octave, fine, cutoff and attack start
  // within the limits given to their controls below.
  const [values, setValues] = useState({ shape: 1, octave: 0, fine: 4, cutoff: 2400, attack: 8, sub: 0.35 });
  // One flag for several switches: the oscillator and "Sub" show it as it is, and "Filter" shows
  // the opposite, so both looks are visible at once. A press on any of them flips all three.
  const [isOn, setOn] = useState(true);
  const [oscillator, setOscillator] = useState("A");
  // Chooses between the waveform control and the sample well with its error. The shape is stored
  // in `values`, so it is still there after a visit to "Sample".
  const [source, setSource] = useState("Synth");
  // Takes the name first and returns the handler for that control: `set("cutoff")` called with
  // 2500 stores the number and logs "cutoff 2500".
  const set = (name: keyof typeof values) => (value: number) => {
    // Copies the newest object and replaces one entry, so two changes before the next render do
    // not undo each other.
    setValues((before) => ({ ...before, [name]: value }));
    setLog((lines) => [...lines, `${name} ${two(value)}`]);
  };
  // Adds only the plus, as a negative number brings its own minus: 3 gives "+3", 0 gives "+0" and
  // -2 gives "-2".
  const signed = (value: number) => `${value < 0 ? "" : "+"}${value}`;
  const cell = { centered: true, enabled: isOn };
  // The controls have to stand inside this provider to find `gesture`; one moved outside would no
  // longer report to this log through it.
  return (
    <EditGestureContext value={gesture}>
      <div style={{ width: 340, height: 270, display: "flex", flexDirection: "column", gap: 6 }}>
        <div className="flow">
          <span className="strong">Oscillators</span>
          <SegmentedTabs
            ariaLabel="Oscillator A or B"
            size="sm"
            value={oscillator}
            onChange={setOscillator}
            options={["A", "B"].map((value) => ({ value, label: value }))}
          />
          <span className="grow" />
          <PowerToggle label="Filter" enabled={!isOn} onToggle={() => setOn(!isOn)} />
          <OscillatorSwitch enabled={isOn} onToggle={() => setOn(!isOn)} />
        </div>
        <SegmentedTabs
          ariaLabel="Oscillator source mode"
          value={source}
          onChange={setSource}
          options={["Synth", "Sample"].map((value) => ({ value, label: value }))}
        />
        <ModuleSurface>
          {source === "Synth" ? (
            <WaveformMorphControl waveformPosition={values.shape} enabled={isOn} onChange={set("shape")} />
          ) : (
            <SampleWell error="Sample file is missing">{null}</SampleWell>
          )}
          <ControlBar>
            <ControlCell>
              <ParamValueControl
                {...cell}
                label="Oct"
                value={values.octave}
                min={-2}
                max={2}
                step={1}
                coarseStep={1}
                snapToStep
                format={signed}
                onChange={set("octave")}
              />
            </ControlCell>
            <ControlCell>
              <ParamValueControl
                {...cell}
                label="Fine"
                value={values.fine}
                min={-100}
                max={100}
                step={1}
                coarseStep={10}
                snapToStep
                rangeMark
                format={(value) => `${signed(value)} ct`}
                onChange={set("fine")}
              />
            </ControlCell>
            <ControlCell>
              <LevelSwitch
                label="Sub"
                enabled={isOn}
                level={values.sub}
                onToggle={() => setOn(!isOn)}
                onLevelChange={set("sub")}
              />
            </ControlCell>
          </ControlBar>
          <ControlBar>
            <ControlCell>
              <ParamValueControl
                {...cell}
                label="Cutoff"
                value={values.cutoff}
                min={20}
                max={18_000}
                step={1}
                coarseStep={100}
                scale={CUTOFF_SCALE}
                format={formatFrequency}
                onChange={set("cutoff")}
              />
            </ControlCell>
            <ControlCell>
              <ParamValueControl
                {...cell}
                label="A"
                ariaLabel="Attack"
                value={values.attack}
                min={0}
                max={5000}
                scale={ATTACK_SCALE}
                format={formatEnvelopeTime}
                onChange={set("attack")}
              />
            </ControlCell>
          </ControlBar>
        </ModuleSurface>
      </div>
      <output data-testid="instrument-log">{log.join(" ")}</output>
    </EditGestureContext>
  );
}

/**
 * Four meters and four cells share one grid of four columns, so the cells wrap into a second line
 * under the meters. The position of a depth is also its source number: index 0 is "LFO 1".
 */
export function ModMatrix() {
  // Null means no depth at all, which is not the same as 0. The third cell carries a warning
  // beside its depth of -0.6, and the fourth is both empty and disabled.
  const [depths, setDepths] = useState<readonly (number | null)[]>([null, 0.35, -0.6, null]);
  const [log, setLog] = useState<readonly string[]>([]);
  // Serves changes and clearing alike. A null is logged as "clear", while a depth of 0 would be
  // logged as "0".
  const set = (index: number, depth: number | null) => {
    // `with` returns a copy with one entry replaced, so the old state stays untouched. It throws
    // for an index outside the array, which cannot happen here because the index comes from
    // mapping the same four entries.
    setDepths((before) => before.with(index, depth));
    setLog((lines) => [...lines, depth === null ? "clear" : two(depth)]);
  };
  // The meters use their value as key, so their four values must differ. The cells can use the
  // index, since entries are replaced but never moved, added or removed.
  return (
    <div style={{ width: 240 }}>
      <div role="grid" aria-label="Matrix">
        <div role="row" tabIndex={-1} style={{ display: "grid", gridTemplateColumns: "repeat(4, 1fr)", gap: 2 }}>
          {[0, 0.4, -0.7, 1].map((value) => (
            <ModMeter key={value} value={value} bipolar />
          ))}
          {depths.map((depth, index) => (
            <ModMatrixCell
              key={index}
              depth={depth}
              disabled={index === 3}
              sourceLabel={`LFO ${index + 1}`}
              targetLabel="Filter Cutoff"
              warning={index === 2 ? "Filter is bypassed" : undefined}
              onResolveWarning={() => setLog((lines) => [...lines, "resolve"])}
              onChange={(next) => set(index, next)}
              onClear={() => set(index, null)}
            />
          ))}
        </div>
      </div>
      <output data-testid="matrix-log">{log.join(" ")}</output>
    </div>
  );
}

/**
 * The start field leaves its text to the browser, while the grid and the transition are held in
 * state. The two action buttons show the enabled look and the disabled one with its reason.
 */
export function Inspector() {
  // A number in which 1 is a quarter note, so 0.5 starts on "1/8". The output goes through
  // `JSON.stringify`, which prints 0.5 for a number but puts quotes around a string, so it shows
  // whether the select hands back the type it was given.
  const [grid, setGrid] = useState(0.5);
  // Both buttons read this one flag, one of them negated, so exactly one is pressed.
  const [isCrossfade, setCrossfade] = useState(false);
  const nothing = () => {};
  return (
    <div style={{ width: 220 }}>
      <InspectorSection
        title="Note"
        headerAction={<InspectorHeaderAction label="Reset" title="Reset note" onClick={nothing} />}
      >
        <InspectorField label="Start" unit="s" tooltip="Where the note begins">
          <input defaultValue="2.1" />
        </InspectorField>
        <InspectorSelectField
          label="Grid"
          ariaLabel="Grid size"
          value={grid}
          onChange={setGrid}
          options={[
            { value: 0.25, label: "1/16" },
            { value: 0.5, label: "1/8" },
            { value: 1, label: "1/4" },
          ]}
        />
        <output data-testid="grid">{JSON.stringify(grid)}</output>
        <InspectorActionButton
          icon="copy"
          label="Duplicate"
          title="Duplicate notes"
          command="edit.duplicate"
          onClick={nothing}
        />
        <InspectorActionButton
          icon="scissors"
          label="Double"
          title="Double note length"
          disabled
          disabledReason="Select notes first"
          onClick={nothing}
        />
        <SegmentedGroup label="Transition">
          <button type="button" aria-pressed={!isCrossfade} onClick={() => setCrossfade(false)}>
            Butt
          </button>
          <button type="button" aria-pressed={isCrossfade} onClick={() => setCrossfade(true)}>
            Crossfade
          </button>
        </SegmentedGroup>
      </InspectorSection>
    </div>
  );
}

export function EmptyTab(): ReactNode {
  // The grid stretches its only child, so the empty state fills the minimum height of 170 even
  // when its own content is shorter.
  return (
    <div style={{ display: "grid", minHeight: 170 }}>
      <DetailEmptyTabState kind="device" hasTracks={false} />
    </div>
  );
}

/**
 * The button toggles the popup, and the hook works out where it goes from the two elements. The
 * popup is mounted only while open, so `popup.current` is null until then, and the hook gets
 * `isOpen` to know when there is something to place.
 */
export function AnchoredPopup() {
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const popup = useRef<HTMLDivElement>(null);
  const { position } = useAnchoredPopupPosition(isOpen, button, popup);
  const { top, left, maxHeight } = position;
  // The filler is 444 px high, so a smaller `maxHeight` has content to limit. The width is fixed
  // at 424, and only `top`, `left` and `maxHeight` come from the hook. The button needs its `ref`,
  // as the position is taken relative to it.
  return (
    <>
      <button ref={button} type="button" className="btn" onClick={() => setOpen(!isOpen)}>
        Choose instrument
      </button>
      {isOpen && (
        <div ref={popup} className="float popup" data-testid="anchored" style={{ top, left, maxHeight, width: 424 }}>
          <div style={{ height: 444 }} />
        </div>
      )}
    </>
  );
}
