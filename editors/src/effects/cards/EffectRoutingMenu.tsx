/*
 * Offers the two routes of a time effect in a card menu that opens above its icon. The button
 * shows no text, so the current route is told in its label and tooltip, such as "Routing: Shared
 * bus" for `send`.
 */
import { Icon } from "@corvane/page/ui";
import type { TimeEffectRoute } from "@corvane/sound-catalog";
import { CardMenu } from "./CardMenu.tsx";

export const EFFECT_ROUTE_OPTIONS: readonly { readonly value: TimeEffectRoute; readonly label: string }[] = [
  { value: "insert", label: "Track" },
  { value: "send", label: "Shared bus" },
];

const WIDTH_PX = 144;

interface EffectRoutingMenuProps {
  readonly route: TimeEffectRoute;
  readonly onRouteChange: (route: TimeEffectRoute) => void;
}

/** Whether the track has the effect to itself or sends to one that all tracks share. */
export function EffectRoutingMenu({ route, onRouteChange }: EffectRoutingMenuProps) {
  // A route that isn't among the options reads as "Track".
  const current = EFFECT_ROUTE_OPTIONS.find(({ value }) => value === route)?.label ?? "Track";
  // The menu calls back for the current choice too, so the handler below passes on only a real
  // change.
  const label = `Routing: ${current}`;
  return (
    <CardMenu
      value={route}
      options={EFFECT_ROUTE_OPTIONS}
      onSelect={(next) => next !== route && onRouteChange(next)}
      listLabel="Effect routing"
      heading="Routing"
      placement="above"
      width={WIDTH_PX}
      aria-label={label}
      title={label}
      className="icon-btn small when-used"
    >
      <Icon name="route" size={14} />
    </CardMenu>
  );
}
