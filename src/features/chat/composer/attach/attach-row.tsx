/*
 * Builds the row of attach buttons from a fixed table. At each render the table is filtered by the
 * current visit, and an entry's icon may depend on that visit too. A click hands the entry's road
 * to the function from `useAttach`; the road is a small function that is given the roads and the
 * gates and calls the one road that fits. Hovering the row already starts loading the roads.
 */
import { countryOf } from "#platform/country.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { currencyIconForRegion } from "#ui/elements/icons/currency-icon.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import type { Visit } from "../../visit.ts";
import { useVisitState } from "../../visit-scope.tsx";
import styles from "./attach-row.module.css";
import { loadRoads, type Road, useAttach } from "./use-attach.ts";

interface Entry {
  label: string;
  /**
   * The function form is for an icon that depends on the visit. It is called while rendering, so
   * it must be quick and change nothing.
   */
  icon: IconName | ((visit: Visit) => IconName);
  road: Road;
  /** Without it, every chat has this one. */
  offered?: (visit: Visit) => boolean;
}

/**
 * The order here is the order on the screen. The label is also the React key and the end of the
 * test id, so no two entries may share one, and a new label breaks tests that look for ids such as
 * `attach-Media`.
 */
const entries: readonly Entry[] = [
  { label: "Camera", icon: "photoCamera", road: (roads, gates) => roads.attachCamera(gates) },
  { label: "Media", icon: "photoLibrary", road: (roads, gates) => roads.attach(gates) },
  { label: "GIF", icon: "gifBox", road: (roads, gates) => roads.attachGif(gates) },
  {
    label: "Stickers",
    icon: "emojiEmotions",
    road: (roads, { here, visit }) => roads.attachSticker(here, visit),
  },
  { label: "Docs", icon: "description", road: (roads, gates) => roads.attachFile(gates) },
  { label: "Location", icon: "place", road: (roads, { here, visit }) => roads.attachLocation(here, visit) },
  { label: ":Handle", icon: "personAdd", road: (roads, { here, visit }) => roads.attachContact(here, visit) },
  {
    label: "Payment",
    icon: ({ app }) => currencyIconForRegion(countryOf(app.program.platform.device)),
    road: (roads, { here, visit }) => roads.attachPay(here, visit),
    offered: ({ app }) => app.cards.payments.upiOffered,
  },
  {
    label: "Poll",
    icon: "poll",
    road: (roads, { here, visit }) => roads.attachPoll(here, visit),
    offered: ({ conversation }) => conversation.group !== undefined,
  },
];

/** Below the field: all that can be sent besides words. */
export function AttachRow() {
  const attach = useAttach();
  const visit = useVisitState();
  // An entry without `offered` gives undefined, which `??` turns into true, while a false stays
  // false. With `||` in its place, Payment and Poll would show in all chats.
  const shown = entries.filter(({ offered }) => offered?.(visit) ?? true);
  return (
    // What is clicked there takes the cursor at once then, and with it what is typed.
    <div className={styles.row} onPointerEnter={() => void loadRoads().catch(() => {})}>
      {shown.map(({ icon, label, road }) => (
        <TipButton
          key={label}
          label={label}
          className={styles.entry}
          data-testid={`attach-${label}`}
          onClick={() => attach(road)}
        >
          <GradientIcon name={typeof icon === "string" ? icon : icon(visit)} />
        </TipButton>
      ))}
    </div>
  );
}
