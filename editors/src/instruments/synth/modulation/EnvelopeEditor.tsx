/*
 * Shows one modulation envelope as a graph and a bar of controls, both drawn from the same
 * `envelope` prop, and keeps no state. A drag on the graph first goes through `envelopeAfterDrag`
 * with the current envelope, while the bar hands its changes straight to `onChange`. Entering or
 * leaving the section calls `onHover`, which lets the matrix light up this source.
 */
import { ModuleSurface } from "@corvane/page/ui";
import type { SynthGenericEnvelope } from "@corvane/sound-catalog";
import type { ReactNode } from "react";
import { AmpAdsrGraph } from "../../graphs/AmpAdsrGraph.tsx";
import type { LiveEnvelope } from "../../graphs/adsrGeometry.ts";
import { EnvelopeBar, envelopeAfterDrag } from "../EnvelopeBar.tsx";

interface EnvelopeEditorProps {
  readonly envelope: SynthGenericEnvelope;
  readonly sourceSelector: ReactNode;
  readonly liveEnvelope: LiveEnvelope | null;
  /**
   * Carries only the fields that change; the tab nests them under the envelope's id in its patch
   * update.
   */
  readonly onChange: (change: Partial<SynthGenericEnvelope>) => void;
  readonly onHover: (isOver: boolean) => void;
}

/** An envelope that only modulates. */
export function EnvelopeEditor({ envelope, sourceSelector, liveEnvelope, onChange, onHover }: EnvelopeEditorProps) {
  return (
    <section
      className="synth-section"
      aria-label="Envelope"
      onPointerEnter={() => onHover(true)}
      onPointerLeave={() => onHover(false)}
    >
      <header>
        <b className="strong">Envelope</b>
        {sourceSelector}
      </header>
      <ModuleSurface>
        <AmpAdsrGraph
          {...envelope}
          compact
          liveEnvelope={liveEnvelope}
          onChange={(drag) => onChange(envelopeAfterDrag(envelope, drag))}
        />
        <EnvelopeBar testId="synth-mod-envelope-adsr-bar" envelope={envelope} onChange={onChange} />
      </ModuleSurface>
    </section>
  );
}
