/*
 * Shows how busy the audio engine is and how it fares, and offers a reload when it has failed. One
 * activity readout feeds both the meters and the chip, while the engine's health comes from the
 * transport store. The chip keeps the state of a reload beside that health, and what the reload
 * has to tell takes the place of the health's detail until the chip is pressed again.
 */
import {
  describeEngineHealth,
  type EngineActivityReadout,
  isEngineHealthError,
  ReservedWidthNumber,
  useEngineActivityReadout,
} from "@corvane/editors/transport";
import { pageLogger } from "@corvane/page/log";
import { Button } from "@corvane/page/ui";
import { getPlaybackControls, transportStore } from "@corvane/playback/host";
import { useState } from "react";
import { StatusDetailsCard } from "./StatusDetailsCard.tsx";
import { useAnchoredCard } from "./useAnchoredCard.ts";

/**
 * From 70 percent on, the meters show even without a sounding voice.
 */
const BUSY_CPU_PERCENT = 70;
const FULL_CPU_PERCENT = 90;

/** How the audio engine is doing. */
export function EngineStatus() {
  const readout = useEngineActivityReadout();
  return (
    <>
      <EngineMeters {...readout} />
      <EngineChip {...readout} />
    </>
  );
}

function EngineMeters({ activeVoiceCount, cpuPercent }: EngineActivityReadout) {
  // An unknown load counts as 0 for the limits but is shown as a muted dash, so it isn't taken for
  // a measured 0%.
  const cpu = cpuPercent ?? 0;
  // The higher limit is asked first, since 95 would pass the lower one too and be only a warning.
  const tone = cpu >= FULL_CPU_PERCENT ? "error" : cpu >= BUSY_CPU_PERCENT ? "warning" : "secondary";
  const isWorthSeeing = activeVoiceCount > 0 || cpu >= BUSY_CPU_PERCENT;
  return (
    <div className={`engine-meters ${isWorthSeeing ? "shown" : ""}`}>
      <span>
        <span className="label">Voices</span>
        <ReservedWidthNumber
          reserve="000"
          align="end"
          className={`tone ${activeVoiceCount > 0 ? "bright" : "secondary"}`}
        >
          {activeVoiceCount}
        </ReservedWidthNumber>
      </span>
      <span title="Audio render CPU — share of per-block render budget">
        <span className="label">CPU</span>
        <ReservedWidthNumber reserve="100%" align="end" className={`tone ${cpuPercent === null ? "muted" : tone}`}>
          {cpuPercent === null ? "—" : `${cpuPercent}%`}
        </ReservedWidthNumber>
      </span>
    </div>
  );
}

/**
 * Goes from idle to reloading and then to success or error. A press on the chip sets it back to
 * idle, except while reloading.
 */
type ReloadState = "idle" | "reloading" | "success" | "error";

const RELOAD_DETAILS = {
  reloading: "Stopping playback and rebuilding the audio engine…",
  success: "Audio engine reloaded. Playback is ready to try again.",
  error: "The audio engine could not be reloaded. Try again, or reload the app if the error continues.",
};

/**
 * The two null entries fall through to the button's plain "Reload audio engine".
 */
const RELOAD_LABELS = { reloading: "Reloading audio engine…", error: "Try again", idle: null, success: null };

function EngineChip({ deviceSummary, planStatus }: EngineActivityReadout) {
  const health = transportStore.use.audioEngineHealth();
  const { label, heading, detail, toneClassName } = describeEngineHealth(health);
  const { isOpen, toggle, container } = useAnchoredCard();
  const [reload, setReload] = useState<ReloadState>("idle");
  // No health yet is treated like an idle engine: a muted dot without a word.
  const isResting = !health || health.tone === "idle";
  const hasWord = health?.tone === "warn" || health?.tone === "error";
  // The health may change while the engine is rebuilt, so a running or failed reload keeps the
  // button by itself. After a success only the health decides.
  const canReload = isEngineHealthError(health) || reload === "reloading" || reload === "error";
  const told = reload === "idle" ? detail : RELOAD_DETAILS[reload];

  async function reloadEngine() {
    // A second call would start another rebuild during the first.
    if (reload === "reloading") return;
    setReload("reloading");
    // recoverAudioEngine turns a thrown error into false, so a failure also ends the reloading
    // state and frees the button.
    setReload((await recoverAudioEngine()) ? "success" : "error");
  }

  // The live region at the end stays in the page and only its text changes, because screen readers
  // announce changes within a region they already know. It speaks only of a reload, and only while
  // the card is open.
  return (
    <div ref={container} className="status-anchor">
      <button
        type="button"
        className="status-chip"
        title={`Audio engine ${label}`}
        aria-label={`Audio engine ${label}. Show details`}
        aria-expanded={isOpen}
        data-testid="audio-engine-status"
        onClick={() => {
          // A reload that still runs goes on being told.
          if (reload !== "reloading") setReload("idle");
          toggle();
        }}
      >
        <i className={`engine-dot tone ${isResting ? "muted" : toneClassName}`} />
        {hasWord && <span className={`tone ${toneClassName}`}>{label}</span>}
      </button>
      {isOpen && (
        <StatusDetailsCard
          id="audio-engine-status-details"
          label="Audio engine"
          status={label}
          statusTone={toneClassName}
          heading={heading}
          headingSuffix={label}
          detail={told}
          align="right"
        >
          {deviceSummary && <p className="num">{deviceSummary}</p>}
          {planStatus && (
            <p className="num label" data-testid="audio-engine-plan-status">
              {planStatus}
            </p>
          )}
          {canReload && (
            <footer>
              <Button size="toolbar" disabled={reload === "reloading"} onClick={reloadEngine}>
                {RELOAD_LABELS[reload] ?? "Reload audio engine"}
              </Button>
            </footer>
          )}
        </StatusDetailsCard>
      )}
      <span aria-live="polite" className="studio-unseen">
        {isOpen && reload !== "idle" ? told : ""}
      </span>
    </div>
  );
}

async function recoverAudioEngine(): Promise<boolean> {
  try {
    // Only true counts as recovered. Without playback controls the chain gives undefined, which is
    // told as a failure.
    return (await getPlaybackControls()?.debug.recoverAudioEngine()) === true;
  } catch (error) {
    pageLogger.warn("[AgentStatusBar] Audio engine reload failed:", error);
    return false;
  }
}
