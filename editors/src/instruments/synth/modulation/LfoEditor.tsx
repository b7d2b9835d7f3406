/*
 * Edits one LFO: its graph, waveform, rate, fade and phase. It keeps no copy of the LFO, so an
 * edit leaves as a partial change through `onChange` and shows once the new `lfo` prop arrives.
 * The rate has two forms: a division when synced, or hertz in free mode, where it runs through
 * `useAutomatedControl` so that automation can take part. Changing the rate in either form also
 * calls `onRateTouch`.
 */
import {
  ATTACK_SCALE,
  Button,
  ControlBar,
  ControlCell,
  DropdownSelect,
  formatEnvelopeTime,
  ModuleSurface,
  ParamValueControl,
  PowerToggle,
  SegmentedTabs,
} from "@corvane/page/ui";
import type { SynthLfoParams } from "@corvane/sound-catalog";
import type { ReactNode } from "react";
import { type InstrumentParameterAutomation, useAutomatedControl } from "../../device/useAutomatedControl.ts";
import { LfoGraph, type LfoLive } from "./LfoGraph.tsx";
import { DEFAULT_SYNC_DIVISION, drawnLfoRateHz, LFO_RATE_HZ } from "./lfoShape.ts";

const WAVEFORMS: readonly { readonly value: SynthLfoParams["waveform"]; readonly label: string }[] = [
  { value: "sine", label: "Sine" },
  { value: "triangle", label: "Tri" },
  { value: "saw", label: "Saw" },
  { value: "square", label: "Square" },
  { value: "sampleHold", label: "S&H" },
];
const RATE_MODES = [
  { value: "free", label: "Free" },
  { value: "sync", label: "Sync" },
] as const;
const NOTES = ["1/1", "1/2", "1/4", "1/8", "1/16"];
/**
 * Thirteen choices: the five plain notes, then the four shorter ones with "." and again with "T".
 * `slice(1)` leaves out "1/1", so there is no "1/1." or "1/1T".
 */
const DIVISIONS = [
  ...NOTES,
  ...NOTES.slice(1).map((note) => `${note}.`),
  ...NOTES.slice(1).map((note) => `${note}T`),
].map((value) => ({ value, label: value }));

interface LfoEditorProps {
  /** "LFO 1" or "LFO 2". */
  readonly label: string;
  readonly lfo: SynthLfoParams;
  readonly sourceSelector: ReactNode;
  readonly live: LfoLive | null;
  /**
   * The tab binds only LFO 1, so this is undefined for LFO 2 and its rate is a plain control.
   */
  readonly rateAutomation: InstrumentParameterAutomation | undefined;
  readonly onChange: (change: Partial<SynthLfoParams>) => void;
  /**
   * Called just before a new rate is sent. The tab passes it on as `lfo1Rate` or `lfo2Rate`, the
   * ids of modulation targets.
   */
  readonly onRateTouch: () => void;
  readonly onHover: (isOver: boolean) => void;
}

export function LfoEditor(props: LfoEditorProps) {
  const { label, lfo, sourceSelector, live, rateAutomation, onChange, onRateTouch, onHover } = props;
  // A patch may hold no division. The default stands in for it here, and the rate mode tabs send
  // it along with the mode, so that a switch to sync stores the division that is shown.
  const { enabled, waveform, rateMode, syncDivision = DEFAULT_SYNC_DIVISION, phaseDeg, retrigger, fadeInMs } = lfo;
  // A synced rate does not follow hertz, so its automation is held back. The hook still runs in
  // both modes, because React needs the same hooks in the same order on each render.
  const rate = useAutomatedControl({
    automation: rateMode === "free" ? rateAutomation : undefined,
    position: lfo.rateHz,
    // The position is the rate in hertz itself, so the graph and the control can both use
    // `rate.position` without converting it.
    toPosition: (hz) => hz,
    onEdit: (rateHz) => onChange({ rateHz }),
  });
  const isSynced = rateMode === "sync";
  return (
    <section
      className={`synth-section ${enabled ? "" : "off"}`}
      aria-label={label}
      onPointerEnter={() => onHover(true)}
      onPointerLeave={() => onHover(false)}
    >
      <header>
        <b className="strong">LFO</b>
        {sourceSelector}
        <span className="grow" />
        <SegmentedTabs
          size="sm"
          ariaLabel={`${label} rate mode`}
          options={RATE_MODES}
          value={rateMode}
          onChange={(mode) => onChange({ rateMode: mode, syncDivision })}
        />
        <Button
          variant="ghost"
          size="row"
          aria-pressed={retrigger}
          title="Start anew with each note"
          onClick={() => onChange({ retrigger: !retrigger })}
        >
          Retrig
        </Button>
        <PowerToggle label={label} enabled={enabled} onToggle={() => onChange({ enabled: !enabled })} />
      </header>
      <ModuleSurface>
        <LfoGraph
          waveform={waveform}
          rateHz={isSynced ? drawnLfoRateHz(lfo) : rate.position}
          phaseDeg={phaseDeg}
          fadeInMs={fadeInMs}
          enabled={enabled}
          live={live}
        />
        <ControlBar testId="synth-lfo-bar">
          <ControlCell>
            <DropdownSelect
              label={`${label} waveform`}
              value={waveform}
              options={WAVEFORMS}
              onSelect={(next) => onChange({ enabled: true, waveform: next })}
            />
          </ControlCell>
          <ControlCell>
            {isSynced ? (
              <DropdownSelect
                label={`${label} sync division`}
                value={syncDivision}
                options={DIVISIONS}
                onSelect={(division) => {
                  // Choosing the same division again does not count as a touch, though the change
                  // below is still sent and so turns on an LFO that was off.
                  if (division !== syncDivision) onRateTouch();
                  // The mode goes along with the division, so the update says in full what the
                  // rate now depends on.
                  onChange({ enabled: true, rateMode: "sync", syncDivision: division });
                }}
              />
            ) : (
              <ParamValueControl
                label="Rate"
                value={rate.position}
                {...LFO_RATE_HZ}
                scale="log"
                enabled={enabled && !rate.isBlocked}
                title={rate.title}
                centered
                format={(hz) => `${hz.toFixed(2)} Hz`}
                onChange={(hz) => {
                  // Compared with the position on show, which may come from automation, and not
                  // with the rate stored in the patch.
                  if (hz !== rate.position) onRateTouch();
                  rate.onChange(hz);
                }}
                onDragStart={rate.onDragStart}
                onDragEnd={rate.onDragEnd}
                onDragCancel={rate.onDragCancel}
              />
            )}
          </ControlCell>
          <ControlCell>
            <ParamValueControl
              label="Fade"
              value={fadeInMs}
              min={0}
              max={5000}
              step={1}
              coarseStep={10}
              scale={ATTACK_SCALE}
              enabled={enabled}
              centered
              format={formatEnvelopeTime}
              onChange={(ms) => onChange({ fadeInMs: ms })}
            />
          </ControlCell>
          <ControlCell>
            <ParamValueControl
              label="Phase"
              value={phaseDeg}
              min={0}
              max={360}
              step={1}
              coarseStep={15}
              enabled={enabled}
              centered
              format={(degrees) => `${Math.round(degrees)}°`}
              onChange={(degrees) => onChange({ phaseDeg: degrees })}
            />
          </ControlCell>
        </ControlBar>
      </ModuleSurface>
    </section>
  );
}
