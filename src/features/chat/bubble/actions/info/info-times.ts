import type { AppState } from "#core/hall.ts";
import { isUnrecorded, type Message } from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";
import { clockTime, months, weekdays } from "#ui/language/time-labels.ts";

type Station = readonly [label: string, time: number | undefined];

/** How a time of the relay's clock reads on this computer. */
type Here = Pick<AppState["connection"], "fromShared">;

/** The times at which a message was sent, delivered, read and seen, and at which it will be gone. A missing time means "not yet". */
export function stationsOf(message: Message, here: Here): Station[] {
  const { deliveredAt, mine, readAt, seenAt, ts } = message;
  const [sent, ...end] = endsOf(message, here);
  return mine
    ? [sent, ["Delivered", deliveredAt], ["Read", readAt], ...end]
    : [sent, ["Received", ts], ["Seen", seenAt], ...end];
}

/** The first of them, and the last for a message that disappears. The time of one that hasn't left yet hasn't begun. */
export function endsOf({ expiresAt, sentAt, ts }: Message, here: Here): readonly [Station, ...Station[]] {
  const sent: Station = ["Sent", sentAt ?? ts];
  if (expiresAt === 0) return [sent];
  return [sent, ["Disappears", expiresAt > 0 ? here.fromShared(expiresAt) : undefined]];
}

/** "Tue 5 Mar, 9:07 PM" */
export function infoTime(time: number | undefined, lang: Lang): string {
  if (time === undefined) return lang.tx("Not yet");
  if (isUnrecorded(time)) return lang.tx("Not recorded");
  const date = new Date(time);
  const weekday = lang.tx(weekdays[date.getDay()] as string);
  const month = lang.tx(months[date.getMonth()] as string);
  return `${weekday} ${date.getDate()} ${month}, ${clockTime(time, lang)}`;
}
