/*
 * Shows the amp envelope as a graph and a bar, with the engine's live reading on the graph. Edits
 * from both meet in `change`, which sends them as one patch update.
 */
import { ModuleSurface } from "@corvane/page/ui";
import type { SynthEnvelope } from "@corvane/sound-catalog";
import { AmpAdsrGraph } from "../../graphs/AmpAdsrGraph.tsx";
import { EnvelopeBar, envelopeAfterDrag } from "../EnvelopeBar.tsx";
import type { SynthVoiceTabProps } from "./SynthVoiceTab.tsx";

export function AmpEnvelopeSection({ patch, onPatchUpdate, modTelemetry }: SynthVoiceTabProps) {
  const { envelope } = patch.amp;
  // Takes a whole envelope, so the bar's changed fields are spread over the current one first;
  // sent alone, they would lack the rest.
  const change = (next: SynthEnvelope) => onPatchUpdate({ amp: { envelope: next } });
  return (
    <section className="synth-section" aria-label="Amp envelope">
      <header>
        <b className="strong">Amp envelope</b>
      </header>
      <ModuleSurface>
        <AmpAdsrGraph
          {...envelope}
          compact
          liveEnvelope={modTelemetry?.envelopes.amp}
          onChange={(drag) => change(envelopeAfterDrag(envelope, drag))}
        />
        <EnvelopeBar
          testId="synth-amp-adsr-bar"
          envelope={envelope}
          onChange={(field) => change({ ...envelope, ...field })}
        />
      </ModuleSurface>
    </section>
  );
}
