/*
 * Joins an LFO editor, an envelope editor and the matrix into one tab. The patch comes from above
 * and edits go back through `onPatchUpdate`; the state here is only about the view: which LFO and
 * envelope are open, which source is selected and which editor is under the pointer. Choosing a
 * source in the matrix opens it in its editor, and hovering an editor lights up its source in the
 * matrix.
 */
import type { SynthModulationDiagnostics } from "@corvane/agent";
import { isModulationActive, SegmentedTabs } from "@corvane/page/ui";
import {
  DEFAULT_SYNTH_GENERIC_ENVELOPE,
  type SynthModDestinationId,
  type SynthModSourceId,
  type SynthPatch,
  type SynthPatchUpdate,
} from "@corvane/sound-catalog";
import { useState } from "react";
import type { BindInstrumentAutomation } from "../../device/useAutomatedControl.ts";
import { EnvelopeEditor } from "./EnvelopeEditor.tsx";
import { LfoEditor } from "./LfoEditor.tsx";
import { ModMatrixGrid } from "./ModMatrixGrid.tsx";

interface SynthModulationTabProps {
  readonly patch: SynthPatch;
  readonly instrumentAutomation: BindInstrumentAutomation | undefined;
  readonly touchedTarget: SynthModDestinationId | null;
  readonly modTelemetry: SynthModulationDiagnostics | null;
  readonly onPatchUpdate: (update: SynthPatchUpdate) => void;
  readonly onControlTouch: (target: SynthModDestinationId) => void;
}

/**
 * The ids are also keys of the patch, so an open editor's id picks what it reads and where its
 * changes go.
 */
type Lfo = "lfo1" | "lfo2";
type Envelope = "env2" | "env3";

/**
 * These are type guards: they narrow a source so that `select` can hand it to the state of the
 * matching editor.
 */
const isLfo = (id: SynthModSourceId): id is Lfo => id === "lfo1" || id === "lfo2";
const isEnvelope = (id: SynthModSourceId): id is Envelope => id === "env2" || id === "env3";
/** The mark of a source that does something. */
const marked = (label: string, isActive: boolean) => (isActive ? `${label} •` : label);

/** What moves the sound by itself, and what it moves. */
export function SynthModulationTab(props: SynthModulationTabProps) {
  const { patch, instrumentAutomation, touchedTarget, modTelemetry, onPatchUpdate, onControlTouch } = props;
  const [lfo, setLfo] = useState<Lfo>("lfo1");
  const [envelope, setEnvelope] = useState<Envelope>("env2");
  // Kept apart from the open editors: selecting env3 changes the envelope editor, while the LFO
  // editor stays on the LFO it had.
  const [selected, setSelected] = useState<SynthModSourceId>("lfo1");
  const [hovered, setHovered] = useState<Lfo | Envelope | null>(null);
  // Makes the hover handler for one editor.
  const hover = (id: Lfo | Envelope) => (isOver: boolean) =>
    setHovered((now) => {
      if (isOver) return id;
      // An editor clears only its own mark. If env2 has been entered before the leave of lfo1 is
      // handled, env2 stays.
      return now === id ? null : now;
    });
  function select(source: SynthModSourceId) {
    setSelected(source);
    if (isLfo(source)) setLfo(source);
    if (isEnvelope(source)) setEnvelope(source);
  }
  // An LFO is marked by its `enabled` flag. For an envelope, `isModulationActive` decides from its
  // settings and the default ones.
  const isShaped = (id: Envelope) =>
    isModulationActive(false, false, patch[id].envelope, DEFAULT_SYNTH_GENERIC_ENVELOPE);
  // Each editor is keyed by its source, so a switch mounts a new one and nothing held inside, such
  // as a drag, passes from LFO 1 to LFO 2. The phases are reported as a list, with LFO 1 at 0 and
  // LFO 2 at 1, while the other readings go by id.
  return (
    <div className="synth-modulation">
      <LfoEditor
        key={lfo}
        label={lfo === "lfo1" ? "LFO 1" : "LFO 2"}
        lfo={patch[lfo]}
        sourceSelector={
          <SegmentedTabs
            size="sm"
            ariaLabel="LFO source editor"
            options={[
              { value: "lfo1", label: marked("1", patch.lfo1.enabled), title: "LFO 1" },
              { value: "lfo2", label: marked("2", patch.lfo2.enabled), title: "LFO 2" },
            ]}
            value={lfo}
            onChange={select}
          />
        }
        live={
          modTelemetry && {
            phase: modTelemetry.lfoPhases[lfo === "lfo1" ? 0 : 1],
            value: modTelemetry.sources[lfo],
          }
        }
        rateAutomation={lfo === "lfo1" ? instrumentAutomation?.("lfo1.rateHz", patch.lfo1.rateHz) : undefined}
        onChange={(change) => onPatchUpdate({ [lfo]: change })}
        onRateTouch={() => onControlTouch(`${lfo}Rate`)}
        onHover={hover(lfo)}
      />
      <EnvelopeEditor
        key={envelope}
        envelope={patch[envelope].envelope}
        sourceSelector={
          <SegmentedTabs
            size="sm"
            ariaLabel="Envelope source editor"
            options={[
              { value: "env2", label: marked("2", isShaped("env2")), title: "Envelope 2" },
              { value: "env3", label: marked("3", isShaped("env3")), title: "Envelope 3" },
            ]}
            value={envelope}
            onChange={setEnvelope}
          />
        }
        liveEnvelope={modTelemetry?.envelopes[envelope] ?? null}
        onChange={(change) => onPatchUpdate({ [envelope]: { envelope: change } })}
        onHover={hover(envelope)}
      />
      <ModMatrixGrid
        patch={patch}
        selectedSource={selected}
        touchedTarget={touchedTarget}
        highlightedSource={hovered}
        modTelemetry={modTelemetry}
        onPatchUpdate={onPatchUpdate}
        onSelectSource={select}
      />
    </div>
  );
}
