import type { PlaybackRefreshResult } from "../../sampler/playbackRefresh.ts";
import type { BridgeResult } from "../playbackBridge.ts";
import { failure, OK } from "./results.ts";

/** Takes the project over into the song that plays. Whoever asks while that is under way gets one more round. */
export class LiveAdoptions {
  readonly #adopt: () => Promise<PlaybackRefreshResult> | null;
  readonly #build: () => Promise<BridgeResult>;
  #inFlight: Promise<BridgeResult> | null = null;
  #isAskedAgain = false;

  constructor(adopt: () => Promise<PlaybackRefreshResult> | null, build: () => Promise<BridgeResult>) {
    this.#adopt = adopt;
    this.#build = build;
  }

  /** Null when nothing plays that could take it over. */
  adopt(): Promise<BridgeResult> | null {
    if (this.#inFlight) {
      this.#isAskedAgain = true;
      return this.#inFlight;
    }
    const adoption = this.#adopt();
    if (adoption) this.#inFlight = this.#follow(adoption);
    return this.#inFlight;
  }

  async #follow(first: Promise<PlaybackRefreshResult>): Promise<BridgeResult> {
    let adoption: Promise<PlaybackRefreshResult> | null = first;
    let result: BridgeResult = OK;
    while (adoption) {
      result = await settled(adoption);
      if (!this.#isAskedAgain) break;
      this.#isAskedAgain = false;
      adoption = this.#adopt();
    }
    // At once with the last look at whether another round is due: a request in between would be lost.
    this.#inFlight = null;
    return adoption ? result : this.#build();
  }
}

async function settled(adoption: Promise<PlaybackRefreshResult>): Promise<BridgeResult> {
  const fallback = "Failed to adopt into live playback";
  try {
    const { ok, message } = await adoption;
    return ok ? OK : failure(message, fallback);
  } catch (error) {
    return failure(error, fallback);
  }
}
