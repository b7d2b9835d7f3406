import type { AudioEngineCommand, SidecarDiagnostics } from "@corvane/agent";
import { sleep } from "@corvane/page/time";
import type { BridgeParts } from "../bridgeParts.ts";

type Parts = Pick<
  BridgeParts,
  "anchors" | "client" | "commandBatch" | "monitorInput" | "planInstaller" | "state" | "utilityTone" | "voices"
>;

const RESIDUE_TIMEOUT_MS = 350;
const RESIDUE_POLL_MS = 20;
const DIAGNOSTICS_TIMEOUT_MS = 80;

/**
 * Silences what plays, without a click and without cutting the notes that a hand holds. Each stop has a number, and gives
 * up as soon as another stop or a start has taken its place: ask for the number after every wait.
 */
export class PlaybackStopController {
  static readonly STOP_FADE_MS = 80;
  /** After this time, the fade has also got through the output's buffers. */
  static readonly STOP_FLUSH_DELAY_MS = 96;

  readonly #parts: Parts;
  #sequence = 0;
  /** The number after the last start. By it, whoever waits for a stop can tell a start from another stop. */
  #startedAtSequence = -1;
  #pendingCommand: Promise<boolean> | null = null;
  #pendingTimer: ReturnType<typeof setTimeout> | null = null;
  #cleanup: Promise<boolean> | null = null;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** A clean-up doesn't count: by then, the song has stopped. */
  hasPendingStop(): boolean {
    return this.#pendingCommand !== null || this.#pendingTimer !== null;
  }

  get stopCleanupInFlight(): Promise<boolean> | null {
    return this.#cleanup;
  }

  async awaitTransportStopAccepted(): Promise<void> {
    await this.#pendingCommand;
  }

  /** Cancels the stop that is under way: whatever the host still answers to it counts for nothing. */
  clearPendingStop(): void {
    this.#sequence += 1;
    if (this.#pendingTimer !== null) clearTimeout(this.#pendingTimer);
    this.#pendingTimer = null;
    this.#pendingCommand = null;
  }

  cancelPendingStopForPlaybackStart(): void {
    this.clearPendingStop();
    this.#startedAtSequence = this.#sequence;
  }

  /** The callback hears whether all is silent. It isn't called for a fade that another stop or a start has cancelled. */
  onPlaybackStop(onSettled?: (isClean: boolean) => void): void {
    const { anchors, client, planInstaller, state, voices } = this.#parts;
    if (state.isDisposed) return;
    this.clearPendingStop();
    if (client.isStarted()) voices.releasePlaybackVoices();
    else voices.clearPlaybackScope();
    anchors.clear();
    if (!client.isStarted()) onSettled?.(true);
    else if (planInstaller.hasInstalledPlan()) void this.#stopPlan(onSettled);
    else void this.#fadeOut(onSettled);
  }

  /** The host ends the voices of its plan by itself; all others have to be ended one by one. */
  buildPlaybackStopCommands(): AudioEngineCommand[] {
    const { monitorInput, planInstaller, utilityTone } = this.#parts;
    const silence = utilityTone.buildSilenceSyntheticSourceCommands();
    if (planInstaller.hasInstalledPlan()) return [...silence, stopTransport(false)];
    return [...silence, ...killPlayback(!monitorInput.hasLiveMonitorInput())];
  }

  async #stopPlan(onSettled?: (isClean: boolean) => void): Promise<void> {
    const sequence = this.#sequence;
    this.#pendingCommand = this.#send(this.buildPlaybackStopCommands(), "onPlaybackStop:transport");
    const isStopped = await this.#pendingCommand;
    const isCurrent = sequence === this.#sequence;
    if (isCurrent) this.#pendingCommand = null;
    onSettled?.(isCurrent && isStopped && !this.#parts.state.isDisposed);
  }

  /** Notes that are held go on, and so the master mustn't fade. */
  async #fadeOut(onSettled?: (isClean: boolean) => void): Promise<void> {
    const { monitorInput, state } = this.#parts;
    const sequence = this.#sequence;
    const fades = !monitorInput.hasLiveMonitorInput();
    const fade = { type: "set_master", gain: 0, rampMs: PlaybackStopController.STOP_FADE_MS } as const;
    this.#pendingCommand = this.#send([fades ? fade : this.#fullMaster()], "onPlaybackStop:fade-master");
    const hasFaded = await this.#pendingCommand;
    if (sequence !== this.#sequence) return;
    // At once with the timer: whoever waits must always find one or the other.
    this.#pendingCommand = null;
    if (!hasFaded || state.isDisposed) {
      // The fade may have been carried out all the same, and would silence what is played next.
      void this.#send([this.#fullMaster()], "onPlaybackStop:restore-master-after-fade-error");
      onSettled?.(false);
      return;
    }
    this.#pendingTimer = setTimeout(async () => {
      this.#pendingTimer = null;
      if (state.isDisposed) return;
      const isClean = await this.#beginCleanup("onPlaybackStop", sequence, fades);
      onSettled?.(isClean);
    }, PlaybackStopController.STOP_FLUSH_DELAY_MS);
  }

  #beginCleanup(label: string, sequence: number, restoresMaster: boolean): Promise<boolean> {
    this.#parts.voices.clearPlaybackScope();
    this.#parts.anchors.clear();
    const cleanup = this.#cleanUp(label, sequence, restoresMaster).finally(() => {
      if (this.#cleanup === cleanup) this.#cleanup = null;
    });
    this.#cleanup = cleanup;
    return cleanup;
  }

  async #cleanUp(label: string, sequence: number, restoresMaster: boolean): Promise<boolean> {
    const isCurrent = () => sequence === this.#sequence;
    if (!isCurrent()) return false;
    const isStopped = await this.#send(this.buildPlaybackStopCommands(), label);
    if (!isCurrent()) return false;
    let isClean = isStopped && (await this.waitForPlaybackResidueCleared(RESIDUE_TIMEOUT_MS, sequence));
    if (!isCurrent()) return false;
    if (!isClean && restoresMaster) isClean = await this.#send(killPlayback(true), `${label}:force-silence`);
    if (isClean && restoresMaster && isCurrent()) await this.#send([this.#fullMaster()], `${label}:restore-master`);
    return isClean;
  }

  /** False when time runs out, or the stop of that number has been cancelled. */
  async waitForPlaybackResidueCleared(timeoutMs = RESIDUE_TIMEOUT_MS, sequence?: number): Promise<boolean> {
    const isCancelled = () => sequence !== undefined && sequence !== this.#sequence;
    const end = performance.now() + timeoutMs;
    while (performance.now() < end) {
      if (isCancelled()) return false;
      const diagnostics = await this.#readDiagnosticsBounded();
      if (isCancelled()) return false;
      if (diagnostics && !diagnostics.playing && playbackVoiceCount(diagnostics) <= 0) return true;
      await sleep(RESIDUE_POLL_MS);
    }
    return false;
  }

  hasPlaybackResidue(): Promise<boolean> {
    return this.#hasResidue(playbackVoiceCount);
  }

  hasAnyVoiceResidue(): Promise<boolean> {
    return this.#hasResidue(voiceCount);
  }

  /** A host that doesn't answer may still be sounding. */
  async #hasResidue(count: (diagnostics: SidecarDiagnostics) => number): Promise<boolean> {
    if (this.#parts.state.isPlaying) return true;
    const diagnostics = await this.#readDiagnosticsBounded();
    return !diagnostics || diagnostics.playing || count(diagnostics) > 0;
  }

  async #readDiagnosticsBounded(): Promise<SidecarDiagnostics | null> {
    const { client } = this.#parts;
    const fresh = await client.requestDiagnostics(DIAGNOSTICS_TIMEOUT_MS).catch(() => null);
    return fresh?.ok ? fresh.payload : client.getLatestDiagnostics();
  }

  /** Waits until no stop is under way, or a start has cancelled it: a stop would silence what hands play. */
  async awaitPlaybackStopCleanupForMonitor(): Promise<boolean> {
    for (;;) {
      const sequence = this.#sequence;
      const cleanup = this.#cleanup;
      if (cleanup) {
        const isClean = await cleanup;
        if (this.#wasCancelledByStart(sequence)) return true;
        if (sequence !== this.#sequence) continue;
        if (this.#cleanup === cleanup) this.#cleanup = null;
        if (!this.hasPendingStop()) return isClean;
      } else if (this.#pendingCommand) {
        await this.#pendingCommand;
      } else if (this.#pendingTimer !== null) {
        await sleep(PlaybackStopController.STOP_FLUSH_DELAY_MS);
      } else {
        return true;
      }
      if (this.#wasCancelledByStart(sequence)) return true;
    }
  }

  #wasCancelledByStart(sequence: number): boolean {
    return sequence !== this.#sequence && this.#startedAtSequence === this.#sequence;
  }

  #fullMaster(): AudioEngineCommand {
    return { type: "set_master", gain: this.#parts.state.masterGain, rampMs: 0 };
  }

  #send(commands: readonly AudioEngineCommand[], label: string): Promise<boolean> {
    return this.#parts.commandBatch.sendAndAwait(commands, label);
  }
}

const stopTransport = (resetTails: boolean): AudioEngineCommand => ({
  type: "set_transport",
  playing: false,
  resetTails,
  clearScheduledCommands: false,
});

const killPlayback = (resetTails: boolean): AudioEngineCommand[] => [
  { type: "kill_sampler_voices", voiceScope: "playback", resetTails },
  { type: "kill_synth_voices", voiceScope: "playback", resetTails },
  stopTransport(resetTails),
];

const playbackVoiceCount = ({
  activeSamplerVoiceCount = 0,
  activeSynthVoiceCount = 0,
  activePlaybackSamplerVoiceCount = activeSamplerVoiceCount,
  activePlaybackSynthVoiceCount = activeSynthVoiceCount,
}: SidecarDiagnostics): number => activePlaybackSamplerVoiceCount + activePlaybackSynthVoiceCount;

const voiceCount = ({
  activePlaybackSamplerVoiceCount = 0,
  activePlaybackSynthVoiceCount = 0,
  activeSamplerVoiceCount = activePlaybackSamplerVoiceCount,
  activeSynthVoiceCount = activePlaybackSynthVoiceCount,
}: SidecarDiagnostics): number => activeSamplerVoiceCount + activeSynthVoiceCount;
