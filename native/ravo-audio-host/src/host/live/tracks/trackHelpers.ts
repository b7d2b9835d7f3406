import type { AudioEngineCommandBatch, PlanContinuity, PlanTransportFence } from "@corvane/agent/audioEngine";
import { narrowTracks } from "../../../engine/offline/narrowTracks.ts";
import type { PreparedPlan } from "../../../engine/plan/preparePlan.ts";
import type { EngineDiagnostics } from "../../../engine/readout/describeEngine.ts";
import type { TrackFeed } from "../../../engine/track/track.ts";
import type { EngineState } from "../engineState.ts";
import { joinDiagnostics } from "./joinDiagnostics.ts";
import { type HelperLine, type HelperMessage, TrackHelper } from "./trackHelper.ts";

/** The threads that render tracks for the engine. Each gets the same messages as the engine, and gets them first. */
export class TrackHelpers {
  readonly #all: TrackHelper[] = [];
  #busy: readonly TrackHelper[] = [];
  /** The tracks that each of them is to play. */
  groups: readonly (readonly number[])[] = [];

  get areBusy(): boolean {
    return this.#busy.length > 0;
  }

  get count(): number {
    return this.#all.length;
  }

  add(line: HelperLine): void {
    this.#all.push(new TrackHelper(line));
  }

  /** Has each play its group from this state on. The answer is where the engine gets those tracks from. */
  start(state: EngineState): ReadonlyMap<number, TrackFeed> {
    this.#busy = this.#all.filter((_, index) => (this.groups[index] ?? []).length > 0);
    for (const [index, helper] of this.#all.entries()) {
      if (this.#busy.includes(helper)) helper.start(state, this.groups[index]);
      else helper.tell({ task: "rest" });
    }
    return new Map(this.#busy.flatMap(({ feeds }) => [...feeds]));
  }

  tell(message: HelperMessage): void {
    for (const helper of this.#busy) helper.tell(message);
  }

  /** Previews are played by the engine alone. */
  applyBatch(batch: AudioEngineCommandBatch): void {
    if (!this.areBusy) return;
    const commands = batch.commands.filter(({ type }) => !type.includes("preview"));
    this.tell({ task: "applyBatch", batch: { ...batch, commands } });
  }

  prepareTracks(tracks: Extract<HelperMessage, { task: "prepareTracks" }>["tracks"]): void {
    for (const helper of this.#busy) {
      const own = tracks.filter(({ id }) => helper.feeds.has(id));
      if (own.length > 0) helper.tell({ task: "prepareTracks", tracks: own });
    }
  }

  /** The engine changes over itself meanwhile; the answer is what became of all notes together. */
  setPlan(plan: PreparedPlan | null, fence: PlanTransportFence, own: () => PlanContinuity): PlanContinuity {
    for (const helper of this.#busy) {
      const part = plan && narrowTracks(plan, (id) => helper.feeds.has(id));
      helper.tell({ task: "setPlan", plan: part, fence });
    }
    const sum = { ...own() };
    for (const helper of this.#busy) {
      const part = helper.answer<PlanContinuity>();
      sum.continued += part.continued;
      sum.retriggered += part.retriggered;
      sum.released += part.released;
      sum.started += part.started;
    }
    return sum;
  }

  describe(own: () => EngineDiagnostics): EngineDiagnostics {
    if (!this.areBusy) return own();
    this.tell({ task: "describe" });
    const diagnostics = own();
    return joinDiagnostics(
      diagnostics,
      this.#busy.map((helper) => helper.answer<EngineDiagnostics>()),
    );
  }

  /** So many blocks will be played next. */
  order(blocks: number): void {
    for (const helper of this.#busy) helper.order(blocks);
  }

  /** Has a block played, for which all work side by side. */
  play(renderBlock: () => number): number {
    for (const helper of this.#busy) helper.beginBlock();
    const frames = renderBlock();
    for (const helper of this.#busy) helper.endBlock(frames);
    return frames;
  }
}
