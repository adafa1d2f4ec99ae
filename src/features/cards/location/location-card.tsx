/*
 * Draws a location card that opens the place in a map, and lets the sharer end a live share.
 * Position and end are read from the message text, so a moved or stopped share shows as soon as
 * the text is rewritten. Since no message may come at the end time, the card also sets a timer to
 * redraw itself then.
 */
import { useEffect, useReducer } from "react";
import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { openExternalLink } from "#features/chat/bubble/text/open-link.ts";
import { useChatPlace } from "#features/chat/visit-scope.tsx";
import { isRunning, liveUntilOf, mapsAddress, positionOf } from "#records/cards/location.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { plainClock } from "#ui/language/time-labels.ts";
import { Text, worded } from "#ui/text/text.tsx";
import card from "../card.module.css";
import { CardButton } from "../card-button.tsx";
import styles from "./location-card.module.css";

export function LocationBody({ conversation, message }: BubbleProps) {
  const here = useChatPlace();
  const { cards, connection, program } = here.app;
  // Nothing when the text holds no position. The button is then disabled and says that the
  // location is unavailable.
  const at = positionOf(message.text);
  const end = liveUntilOf(message.text);
  // A running share carries its end in shared time, which is turned into this device's own clock
  // before it is compared or shown. Other values are marks and not times, such as the 1 of a
  // stopped share, and have to stay as they are.
  const until = isRunning(message.text) ? connection.fromShared(end) : end;
  const liveNow = useIsBefore(until);
  return (
    <div className={card.card}>
      <button
        type="button"
        className={styles.place}
        disabled={!at}
        // A double click opens one tab.
        data-once
        onClick={() => at && openExternalLink(here, mapsAddress(at, program.build))}
      >
        <Icon name={liveNow ? "shareLocation" : "place"} size={30} />
        <span className={card.lines}>
          <Text className={styles.title}>{until > 0 ? "Live location" : "Location"}</Text>{" "}
          <Text {...worded(at ? stateLine(until, liveNow) : "Location unavailable")} className={card.muted} />
        </span>
      </button>
      {liveNow && message.mine && !message.filedFromChat && (
        <CardButton
          label="Stop sharing"
          kind="plain"
          onTap={() => cards.locations.stopLiveLocation(conversation, message)}
        />
      )}
    </div>
  );
}

/**
 * Both a stopped and an expired share have an end above 0 and read as ended. A single pin has none
 * and just offers the map.
 */
function stateLine(until: number, liveNow: boolean): Words {
  if (liveNow) return ["Live until {0} · Tap to open", plainClock(until)];
  return until > 0 ? "Live location ended" : "Tap to open in Maps";
}

/** Draws the view again at that time: the sharer may be gone by then, and never say that it is over. */
function useIsBefore(time: number): boolean {
  const { clock } = useAppState();
  // The count itself is never read; raising it forces a new draw.
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const isBefore = clock.now() < time;
  // The timer exists just while the time lies ahead. The draw it causes finds isBefore false and
  // sets no other, and a changed time or a removed card stops it.
  useEffect(() => {
    const timer = isBefore ? clock.at(time, draw) : undefined;
    return () => timer?.stop();
  }, [clock, isBefore, time]);
  return isBefore;
}
