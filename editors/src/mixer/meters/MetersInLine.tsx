import { createContext, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { createMeterBoard, type MeterBoard, type MeterLine } from "./meterBoard.ts";

export const MeterBoardContext = createContext<MeterBoard | null>(null);

interface MetersInLineProps {
  readonly line: MeterLine;
  /** Another one when the meters may have moved. */
  readonly order: unknown;
  /** All that moves with them, in a positioned element. */
  readonly children: ReactNode;
}

/** Every output meter is shown in one. */
export function MetersInLine({ line, order, children }: MetersInLineProps) {
  const ground = useRef<HTMLDivElement>(null);
  const [board] = useState(() => createMeterBoard(ground, line));
  useLayoutEffect(() => board.connect(), [board]);
  useLayoutEffect(() => board.placeAll(), [board, order]);
  return (
    <MeterBoardContext value={board}>
      {children}
      <div ref={ground} className="meter-board" aria-hidden />
    </MeterBoardContext>
  );
}
