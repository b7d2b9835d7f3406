/*
 * Exercises movement in two ways: a pointer gesture that drags a button, and a mark that moves
 * with each frame. The gesture goes through React state and logs its steps as words, while the
 * playhead writes straight to its element and so needs no render per frame.
 */
import { useRef, useState } from "react";
import { Button, type GesturePress, useFrameStep, useGesture } from "../../ui/index.ts";

/** A note to drag, beside a button that only wants clicks. */
export function Gestures() {
  const [left, setLeft] = useState(0);
  const [log, setLog] = useState<readonly string[]>([]);
  const write = (line: string) => setLog((lines) => [...lines, line]);
  // Only button 0 starts a gesture; for the others the callback returns undefined.
  const onPointerDown = useGesture((press) => (press.button === 0 ? moveNote(press) : undefined));

  // `left` is the offset from when the press began, so each move adds the whole distance since
  // then: 30, pressed at 100 and now at 130, gives 60. `cancel` puts that same 30 back.
  function moveNote(press: GesturePress) {
    write("begin");
    return {
      move: ({ clientX }: { clientX: number }) => setLeft(left + clientX - press.clientX),
      end: () => write("end"),
      cancel() {
        setLeft(left);
        write("cancel");
      },
    };
  }

  return (
    <div className="stack">
      <div
        className="well"
        data-testid="lane"
        style={{ width: "100%", height: 44, touchAction: "none" }}
        onPointerDown={onPointerDown}
      >
        <Button data-testid="note" style={{ transform: `translateX(${left}px)` }} onClick={() => write("click")}>
          Drag me
        </Button>
      </div>
      <output data-testid="gestures">{log.join(" ")}</output>
    </div>
  );
}

export function Playhead() {
  const [isMoving, setMoving] = useState(false);
  const head = useRef<HTMLElement>(null);
  const frames = useRef(0);
  // The count sits in a ref, so it goes on after a pause instead of starting again.
  useFrameStep(isMoving, (now) => {
    frames.current += 1;
    // Wraps at 200: a `now` of 4250 gives 425 % 200, so 25 px.
    head.current!.style.transform = `translateX(${(now / 10) % 200}px)`;
    head.current!.dataset.frames = String(frames.current);
  });
  return (
    <div className="flow">
      <Button aria-pressed={isMoving} onClick={() => setMoving(!isMoving)}>
        Play
      </Button>
      <i ref={head} data-testid="playhead" style={{ width: 1, height: 24, background: "var(--agent-text-1)" }} />
    </div>
  );
}
