import { isUnrecorded, type Message } from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";
import { clockTime, months, weekdays } from "#ui/language/time-labels.ts";

/** The times at which a message was sent, delivered, read and seen. A missing time means "not yet". */
export function stationsOf({ deliveredAt, mine, readAt, seenAt, sentAt, ts }: Message) {
  const Sent = sentAt ?? ts;
  return Object.entries(
    mine ? { Sent, Delivered: deliveredAt, Read: readAt } : { Sent, Received: ts, Seen: seenAt },
  );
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
