export const MIDI_DEVICE_RESCAN_DELAYS_MS = [100, 500, 2000] as const;
export const MIDI_DEVICE_POLL_INTERVAL_MS = 1000;
export const MIDI_DEVICE_POLL_TIMEOUT_MS = 15_000;

/** Just after its start, the application may not see the devices yet, and nothing tells when it does. */
export function pollMidiDevices(rescan: () => void): () => void {
  const startedAt = performance.now();
  const rescans = MIDI_DEVICE_RESCAN_DELAYS_MS.map((delay) => setTimeout(rescan, delay));
  const interval = setInterval(() => {
    rescan();
    if (performance.now() - startedAt >= MIDI_DEVICE_POLL_TIMEOUT_MS) stop();
  }, MIDI_DEVICE_POLL_INTERVAL_MS);
  function stop() {
    for (const timer of rescans) clearTimeout(timer);
    clearInterval(interval);
  }
  return stop;
}
