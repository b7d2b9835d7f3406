import type { ReactNode } from "react";
import { BrandMark } from "./BrandMark.tsx";
import "./gate.css";

interface GateProps {
  readonly title: string;
  readonly text?: ReactNode;
  readonly moreText?: ReactNode;
  /** What can be done: buttons one below the other. */
  readonly children?: ReactNode;
  readonly footer?: ReactNode;
}

/** A whole window with one thing in it. The heading always stands at the same height, so that only what is below changes. */
export function Gate({ title, text, moreText, children, footer }: GateProps) {
  return (
    <div className="gate">
      <main>
        <BrandMark className="gate-mark" />
        <h1>{title}</h1>
        {text && <p>{text}</p>}
        {moreText && <p>{moreText}</p>}
        <div className="gate-actions">{children}</div>
      </main>
      {footer && <footer>{footer}</footer>}
    </div>
  );
}
