/*
 * Gives the settings page the sound devices, the stored audio preferences and a way to change
 * them. On mount it reads preferences and devices side by side; later changes go through
 * updatePrefs, which applies a patch and then shows what was really saved. Failures of the host
 * are logged and replaced by null or an empty list, so a broken host leaves the page usable.
 */
import {
  type AudioDeviceInfo,
  type AudioIoPreferences,
  DEFAULT_AUDIO_IO_PREFERENCES,
  isAudioIoBufferFrames,
  isAudioIoSampleRate,
} from "@corvane/agent";
import { recordingStore } from "@corvane/editors/recording";
import { applyDesktopAudioIoPreferences } from "@corvane/editors/transport";
import { pageLogger } from "@corvane/page/log";
import { usePlatformAdapter } from "@corvane/page/ui";
import {
  hasAudioHostBridge,
  listAudioInputDevices,
  listAudioOutputDevices,
  loadAudioIoPreferences,
} from "@corvane/playback/host";
import { useEffect, useRef, useState } from "react";

type AudioIoPatch = Partial<AudioIoPreferences>;

const UNCHANGED =
  "The audio settings couldn't be changed. Check that the device is connected and that the studio's folder can be written to, then try again.";

/** The sound devices and what the user wants of them. One change at a time: what comes meanwhile doesn't count. */
export function useAudioIoSettings() {
  // The function is passed, not called, so React runs it once for the first render and the answer
  // holds as long as the component is mounted.
  const [available] = useState(hasAudioHostBridge);
  // Without an audio host there is nothing to wait for, so loading counts as done from the start.
  const [loaded, setLoaded] = useState(!available);
  const [outputDevices, setOutputDevices] = useState<readonly AudioDeviceInfo[]>([]);
  const [inputDevices, setInputDevices] = useState<readonly AudioDeviceInfo[]>([]);
  const [prefs, setPrefs] = useState<AudioIoPreferences>(DEFAULT_AUDIO_IO_PREFERENCES);
  const [applying, setApplying] = useState(false);
  // A ref changes at once, whereas the applying state is seen only after the next render. Two
  // quick calls from the same render would both get past a check of the state.
  const isApplying = useRef(false);
  const { notify } = usePlatformAdapter();

  useEffect(() => {
    if (!available) return undefined;
    // Results that come in after unmounting are dropped by this flag, which the cleanup clears.
    let isShown = true;
    readAudioIo((stored) => isShown && setPrefs(stored)).then(([outputs, inputs]) => {
      if (!isShown) return;
      setOutputDevices(outputs);
      setInputDevices(inputs);
      setLoaded(true);
    });
    return () => {
      isShown = false;
    };
  }, [available]);

  // An impossible value, or a call during another change, returns without a notice.
  async function updatePrefs(patch: AudioIoPatch): Promise<void> {
    if (isApplying.current || !isPossible(patch)) return;
    isApplying.current = true;
    setApplying(true);
    try {
      // Null here means that applying failed. The host is then asked what it holds now, since the
      // old prefs may no longer be true; if that fails too, the shown prefs stay.
      const saved = await applyDesktopAudioIoPreferences(patch, prefs).catch(unreadable);
      const current = saved ?? (await loadAudioIoPreferences().catch(unreadable));
      if (current) setPrefs(current);
      // Their rates may be others now.
      if (saved) setOutputDevices(await listAudioOutputDevices().catch(noDevices));
      else notify("error", UNCHANGED);
    } finally {
      // In the finally block, so that an unexpected error can't leave the settings locked.
      isApplying.current = false;
      setApplying(false);
    }
  }

  const isRecording = recordingStore.use.recordingStatus() !== "idle";
  return { available, loaded, outputDevices, inputDevices, prefs, applying, isRecording, updatePrefs };
}

/** Looking for the devices can take seconds: what is stored is shown before. */
export function readAudioIo(showPrefs: (stored: AudioIoPreferences) => void) {
  // Started before the device lists and shown as soon as it arrives. It is still part of the
  // Promise.all, so loaded isn't set before the preferences have been handled.
  const reading = loadAudioIoPreferences()
    .catch(unreadable)
    .then((stored) => stored && showPrefs(stored));
  return Promise.all([listAudioOutputDevices().catch(noDevices), listAudioInputDevices().catch(noDevices), reading]);
}

/**
 * A field left out of the patch passes, and so does a null sample rate, which leaves the rate to
 * the device.
 */
const isPossible = ({ bufferFrames, sampleRate = null }: AudioIoPatch): boolean =>
  (bufferFrames === undefined || isAudioIoBufferFrames(bufferFrames)) &&
  (sampleRate === null || isAudioIoSampleRate(sampleRate));

/**
 * An empty list keeps one failed listing from rejecting the whole Promise.all.
 */
const noDevices = (error: unknown): AudioDeviceInfo[] => {
  pageLogger.warn("[useAudioIoSettings] Devices could not be listed", error);
  return [];
};

/**
 * Callers take null as "no answer" and keep what they have.
 */
const unreadable = (error: unknown): null => {
  pageLogger.warn("[useAudioIoSettings] The audio host didn't answer", error);
  return null;
};
