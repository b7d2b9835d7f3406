/*
 * Draws the transport's buttons and the running position, with anything passed as children after
 * them. Commands and recording flags come from one hook and are spread into the buttons, while
 * playback state is read straight from the transport store by the parts that show it. The group of
 * buttons is inert until the project has been read. The position text reserves its own width with
 * every digit turned into a zero, so "12.3" keeps the room of "00.0".
 */
import { compositionStore } from "@corvane/page/appState";
import { useIsProjectRead } from "@corvane/page/project/read";
import { formatCommandTitle, IconButton, useEscapeKey } from "@corvane/page/ui";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { ReservedWidthNumber } from "./ReservedWidthNumber.tsx";
import { StartWaitIndicator } from "./StartWaitIndicator.tsx";
import { formatBeatRangeLabel, formatPosition, playLabel } from "./transportTexts.ts";
import { type TransportBarControls, useTransportBarControls } from "./useTransportBarControls.ts";
import "./transportBar.css";

/** The transport in the window bar. What it is given stands after the position. */
export function TransportBar({ children }: { children?: ReactNode }) {
  const controls = useTransportBarControls();
  // An empty signature falls back to 4/4 as well, which is why this is `||` and not `??`.
  const meter = compositionStore(({ activeCompositionSettings }) => activeCompositionSettings.timeSignature) || "4/4";
  const isPlaying = transportStore.use.isPlaying();
  const [position, showNow] = useShownPosition(meter);
  const isProjectRead = useIsProjectRead();
  return (
    <div className="transport-bar">
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as a row of buttons everywhere. */}
      <div role="group" aria-label="Transport" className="transport-buttons" inert={!isProjectRead}>
        <IconButton
          icon="skip-back"
          label="Back to start"
          className="back-to-start"
          onClick={() => {
            // The seek is asked for first, because `showNow` reads the playhead from the store as
            // it stands at that moment.
            controls.handleBackToStart();
            showNow();
          }}
        />
        <PlayButton {...controls} />
        <RecordButton {...controls} />
        <LoopButton meter={meter} onClick={controls.handleToggleLoop} />
        <FollowButton />
      </div>
      <div className="transport-position num">
        <i className={isPlaying ? "on" : ""} />
        <ReservedWidthNumber reserve={position.replaceAll(/\d/g, "0")} align="end">
          <span data-testid="transport-position">{position}</span>
        </ReservedWidthNumber>
      </div>
      {children}
    </div>
  );
}

const POSITION_INTERVAL_MS = 100;

/** The position as text, and how to bring it up to date at once. */
function useShownPosition(meter: string): readonly [string, () => void] {
  // Empty only until the layout effect below has run, which is before the browser paints.
  const [text, setText] = useState("");
  // While it plays, the state changes far more often than anybody can read.
  const restsAt = transportStore(({ isPlaying, playheadPosition }) => (isPlaying ? null : (playheadPosition ?? 0)));
  // A null `restsAt` means that it plays. It stays null however the playhead moves, so playing
  // neither renders the bar for each change in the store nor restarts the timer. At rest, each new
  // playhead position runs the effect again and is shown directly.
  useLayoutEffect(() => {
    const show = (beats: number) => setText(formatPosition(beats, meter));
    if (restsAt !== null) {
      show(restsAt);
      return undefined;
    }
    // The running playhead is read through the playback host here, not from the store's
    // `playheadPosition`, once at the start and then ten times a second.
    const read = () => show(readPlayheadBeats(0));
    read();
    const timer = setInterval(read, POSITION_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [restsAt, meter]);
  // Doesn't wait for the next tick or for a change of `restsAt`. A playhead that isn't set counts
  // as 0.
  return [text, () => setText(formatPosition(transportStore.getState().playheadPosition ?? 0, meter))];
}

const PLAY_SHAPES = {
  play: "M4.5 3.2a.8.8 0 0 1 1.2-.7l7.4 4.8a.8.8 0 0 1 0 1.4l-7.4 4.8a.8.8 0 0 1-1.2-.7z",
  pause:
    "M4.5 3h1a1 1 0 0 1 1 1v8a1 1 0 0 1-1 1h-1a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1zm6 0h1a1 1 0 0 1 1 1v8a1 1 0 0 1-1 1h-1a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1z",
  stop: "M5 3.5h6A1.5 1.5 0 0 1 12.5 5v6a1.5 1.5 0 0 1-1.5 1.5H5A1.5 1.5 0 0 1 3.5 11V5A1.5 1.5 0 0 1 5 3.5z",
};

/**
 * The label tells what a press does or what is being waited for, while the shape follows only
 * whether it plays. During a wait the triangle therefore stays, and the label names the phase.
 * With `returnPlayheadOnStop` a playing transport shows the square, otherwise the two bars.
 */
function PlayButton({
  handleTogglePlay,
  returnPlayheadOnStop,
}: Pick<TransportBarControls, "handleTogglePlay" | "returnPlayheadOnStop">) {
  const button = useRef<HTMLButtonElement>(null);
  const isPlaying = transportStore.use.isPlaying();
  const playbackStartWait = transportStore.use.playbackStartWait();
  const playbackReadiness = transportStore.use.playbackReadiness();
  // While instruments are being downloaded, the popup under the button is held back even though a
  // start waits. A missing list counts as an empty one.
  const isDownloading = (transportStore.use.playbackInstrumentDownloadWait()?.length ?? 0) > 0;
  const label = playLabel({ isPlaying, returnPlayheadOnStop, playbackStartWait, playbackReadiness });
  // Labels that describe a wait or an unavailable engine name no action, so their title goes
  // without the command's formatting.
  const hasShortcut = ["Play", "Stop", "Pause"].includes(label);
  const shape = !isPlaying ? "play" : returnPlayheadOnStop ? "stop" : "pause";
  return (
    <>
      <button
        ref={button}
        type="button"
        className="icon-btn play"
        aria-label={label}
        title={hasShortcut ? formatCommandTitle("transport.play-stop", label) : label}
        aria-pressed={isPlaying}
        onClick={handleTogglePlay}
      >
        <svg width="16" height="16" viewBox="0 0 16 16" fill="currentColor" aria-hidden="true">
          <path d={PLAY_SHAPES[shape]} />
        </svg>
      </button>
      {playbackStartWait && !isDownloading && <StartWaitIndicator phase={playbackStartWait} playButton={button} />}
    </>
  );
}

function RecordButton(controls: TransportBarControls) {
  const { handleToggleRecord, handleTogglePlay, isRecording, isSaving, isCountIn, isStarting } = controls;
  // Escape is listened for only before the take records. It runs the same action as the play
  // button, which in these two states ends the take together with the transport.
  useEscapeKey(handleTogglePlay, { when: isCountIn || isStarting });
  // The flags come from one recording status, so at most one of them is set. Whatever sets a wait
  // label also gives the button its "counting-in" class.
  const waitLabel = isSaving ? "Saving the take…" : isCountIn ? "Count-in..." : isStarting ? "Starting..." : null;
  const label = waitLabel ?? (isRecording ? "Stop recording" : "Record");
  return (
    <button
      type="button"
      className={`icon-btn record ${waitLabel ? "counting-in" : ""}`}
      aria-label={label}
      title={formatCommandTitle("transport.record", label)}
      aria-pressed={isRecording}
      onClick={handleToggleRecord}
    >
      <i />
    </button>
  );
}

function LoopButton({ meter, onClick }: { readonly meter: string; readonly onClick: () => void }) {
  const isLooping = transportStore.use.isLooping();
  // Worked out even while the loop is off, but only shown while it is on: beats 4 to 8 in 4/4 read
  // "Looping Bars 2:1 – 3:1".
  const range = formatBeatRangeLabel(transportStore.use.loopStart(), transportStore.use.loopEnd(), meter);
  return (
    <IconButton
      icon="repeat"
      label={isLooping ? `Looping ${range}` : "Loop"}
      aria-pressed={isLooping}
      onClick={onClick}
    />
  );
}

/**
 * Writes the opposite of the rendered value to the store, whose change then renders the new label.
 */
function FollowButton() {
  const followPlayback = transportStore.use.followPlayback();
  return (
    <IconButton
      icon="arrow-right-to-line"
      label={followPlayback ? "Following playback" : "Follow playback"}
      aria-pressed={followPlayback}
      className="follow"
      onClick={() => transportStore.getState().setFollowPlayback(!followPlayback)}
    />
  );
}
