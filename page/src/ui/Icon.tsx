import { ICON_SHAPES, type IconName } from "./iconShapes.ts";

interface IconProps {
  readonly name: IconName;
  /** 16 in bars and toolbars, 14 in rows and menus, 12 for chevrons: the lines then look equally strong. */
  readonly size?: 12 | 14 | 16 | 20 | 24;
  readonly className?: string;
}

/** A decoration: what it means is said by the name of its button or by the text beside it. */
export function Icon({ name, size = 16, className = "" }: IconProps) {
  const shape = ICON_SHAPES[name];
  const [line, faintLine] = typeof shape === "string" ? [shape] : shape;
  return (
    <svg
      className={`icon ${className}`}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      strokeWidth={size >= 16 ? 1.75 : 2}
      aria-hidden="true"
    >
      <path d={line} />
      {faintLine && <path d={faintLine} opacity={0.4} />}
    </svg>
  );
}

/** For one thing that takes a while. */
export function Spinner({ size = 14 }: Pick<IconProps, "size">) {
  return <Icon name="loader-circle" size={size} className="spin" />;
}
