/*
 * Named stress sequences for the player, and the runner that plays one by name. Each scenario gets
 * the player itself and issues transport, instrument or monitor calls a few milliseconds apart.
 * The runner stops the transport before and after, so a scenario may end while still playing, and
 * it hands back a diagnostics snapshot.
 */
import { sleep } from "@corvane/page/time";
import { getDiagnosticsSnapshot, type MultiTrackPlayer } from "@corvane/playback/bridge";
import type { PlaybackNote } from "@corvane/playback/host";
import { requestPlaybackAudioRefresh } from "@corvane/playback/sampler";

// Sequences that come faster than any hand, to see under a developer's eyes how the engine takes them. They go past the
// transport's commands, straight to the player.

const TRACK_ID = "active";
const WAVES = ["Sine Wave", "Saw Wave", "Square Wave", "Triangle Wave"];

type NoteRow = readonly [id: string, pitch: number, startBeats: number, durationBeats: number, velocity: number];

const notesOf = (...rows: readonly NoteRow[]) => ({
  [TRACK_ID]: rows.map(
    ([id, pitch, startBeats, durationBeats, velocity]): PlaybackNote => ({
      id,
      pitch,
      startBeats,
      durationBeats,
      velocity,
    }),
  ),
});

/**
 * Note n begins at n × 0.25 beats and lasts 0.22, which leaves a gap of 0.03 before the next. The
 * last, n = 47, has pitch 48 + 15 = 63, begins at 11.75 and ends at 11.97, well inside the 16
 * beats played.
 */
const PATTERN = notesOf(
  ...Array.from({ length: 48 }, (_, n): NoteRow => [`n-${n}`, 48 + (n % 16), n * 0.25, 0.22, 90 + (n % 20)]),
);

export const PLAYBACK_SCENARIOS: Readonly<Record<string, (player: MultiTrackPlayer) => Promise<void>>> = {
  async seek_stress({ transport }) {
    await transport.play({ notesByTrack: PATTERN, tempo: 120, startPosition: 0, lengthBeats: 16 });
    for (const beats of [0, 2, 4, 1, 8, 3.5, 6]) {
      await sleep(35);
      transport.seekWhilePlaying(beats);
    }
    await sleep(90);
  },

  async loop_boundary_edit({ transport }) {
    transport.setLoop({ startBeats: 2, endBeats: 6, isEnabled: true });
    // Both lists keep the ids a to d and lay notes across the loop's edges at 2 and 6. At first, a
    // begins at 1.75 and rings into the loop, c runs from 5.8 to 6.2, and d begins right at the
    // end. The edit moves a onto beat 2 and d to 6.05, past the end.
    const [before, after] = [
      notesOf(["a", 60, 1.75, 0.6, 100], ["b", 64, 2.1, 0.5, 96], ["c", 67, 5.8, 0.4, 92], ["d", 71, 6, 0.8, 88]),
      notesOf(["a", 60, 2, 0.65, 102], ["b", 62, 2.5, 0.4, 97], ["c", 69, 5.85, 0.55, 90], ["d", 71, 6.05, 0.7, 86]),
    ];
    await transport.play({ notesByTrack: before, tempo: 110, startPosition: 2, lengthBeats: 8 });
    await sleep(120);
    await transport.updateNotes({ notesByTrack: after, tempo: 110, lengthBeats: 8 });
    await sleep(120);
    transport.setLoop({ isEnabled: false });
  },

  async rapid_track_instrument_swap(player) {
    const swap = async (index: number) => {
      // Where the player answers false, no audio refresh is asked for, and the loop goes on with
      // the next wave.
      if (!(await player.setTrackInstrument(TRACK_ID, WAVES[index % WAVES.length]!))) return;
      await requestPlaybackAudioRefresh({ reason: "dev-scenario", instrumentTrackIds: [TRACK_ID] });
    };
    for (let index = 0; index < 12; index += 1) {
      await swap(index);
      await sleep(10);
    }
    const notesByTrack = notesOf(["r1", 60, 0, 0.5, 95], ["r2", 64, 0.5, 0.5, 95], ["r3", 67, 1, 0.5, 95]);
    await player.transport.play({ notesByTrack, tempo: 120, startPosition: 0, lengthBeats: 4 });
    for (let index = 1; index <= 6; index += 1) {
      await swap(index);
      await sleep(20);
    }
    await sleep(80);
  },

  async monitor_note_spam(player) {
    const pitches = [60, 62, 64, 65, 67, 69, 71, 72];
    await player.prepareTrack(TRACK_ID, WAVES[0]);
    for (let step = 0; step < 32; step += 1) {
      const pitch = pitches[step % pitches.length]!;
      // Not awaited, so the noteOff below can overtake a noteOn that is still pending. Eight
      // pitches over 32 steps bring each pitch four times, always on the same parity: 60, 64, 67
      // and 71 are released at once, the others only by the sweep after the loop.
      void player.monitorNotes.noteOn(TRACK_ID, pitch, 110);
      if (step % 2 === 0) player.monitorNotes.noteOff(TRACK_ID, pitch);
      await sleep(6);
    }
    for (const pitch of pitches) player.monitorNotes.noteOff(TRACK_ID, pitch);
    await sleep(40);
  },

  async tempo_change_while_playing({ transport }) {
    await transport.play({ notesByTrack: PATTERN, tempo: 100, startPosition: 0, lengthBeats: 16 });
    for (const tempo of [132, 88, 148, 120]) {
      await sleep(45);
      await transport.setTempo(tempo);
    }
    await sleep(80);
  },

  async record_count_in_transition({ transport }) {
    const notesByTrack = notesOf(
      ["c1", 72, 0, 0.2, 90],
      ["c2", 74, 0.5, 0.2, 90],
      ["c3", 76, 1, 0.2, 90],
      ["c4", 77, 1.5, 0.2, 90],
    );
    const play = () => transport.play({ notesByTrack, tempo: 120, startPosition: 0, lengthBeats: 4 });
    await play();
    await sleep(70);
    transport.pause();
    await sleep(20);
    await play();
    await sleep(90);
  },
};

/** Ends with what the player then says of itself. */
export async function runPlaybackScenario(player: MultiTrackPlayer, name: string) {
  // A plain lookup would also find inherited members such as toString, and call them as scenarios.
  const scenario = Object.hasOwn(PLAYBACK_SCENARIOS, name) ? PLAYBACK_SCENARIOS[name] : undefined;
  if (!scenario) throw new Error(`Unknown playback scenario: ${name}`);
  try {
    player.transport.stop();
    await scenario(player);
    await sleep(30);
    // Taken before the finally block runs, so it shows the player as the scenario left it, not yet
    // stopped.
    return getDiagnosticsSnapshot(player);
  } finally {
    player.transport.stop();
    player.transport.setLoop({ isEnabled: false });
  }
}
