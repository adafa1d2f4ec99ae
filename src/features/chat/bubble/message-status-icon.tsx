import { useState } from "react";
import type { MessageStatus } from "#records/message.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import styles from "./message-status-icon.module.css";

interface MessageStatusIconProps {
  status: MessageStatus;
  size: number;
  /** The relay has forgotten the message before anybody fetched it. */
  expired?: boolean;
}

const ring = "M3.6,12 a8.4,8.4 0 1 0 16.8,0 a8.4,8.4 0 1 0 -16.8,0";
const clock = `${ring} M12,7.4 L12,12 L15,14.2`;

/** The signs of a message's status. They differ in shape, since a bubble can have any colour. */
const signs = {
  sending: { name: "Sending", path: clock },
  sent: { name: "Sent", path: "M4.5,13 L9.5,18 L19.5,6.5" },
  delivered: { name: "Delivered", path: "M1.5,13 L6,18 L16,6.5 M12.5,18 L22.5,6.5" },
  read: {
    name: "Seen",
    path: "M1,12 a11,11 0 1 0 22,0 a11,11 0 1 0 -22,0 M5.4,12.6 L10.2,17.4 L18.8,8.8 L16.9,6.9 L10.2,13.6 L7.3,10.7 Z",
  },
  expired: { name: "Not delivered — the retention window closed", path: `${clock} M5.2,18.8 L18.8,5.2` },
};

export function statusName(status: MessageStatus, expired: boolean): string {
  return signs[expired ? "expired" : status].name;
}

/** How far a message of the user's has come. */
export function MessageStatusIcon({ status, size, expired = false }: MessageStatusIconProps) {
  const now = expired ? "expired" : status;
  const name = useLang().tx(signs[now].name);
  // Animate only when the status changes, not when the icon is first drawn.
  const [shown, show] = useState<{ now: keyof typeof signs; before?: keyof typeof signs }>({ now });
  if (shown.now !== now) show({ now, before: shown.now });
  const { before } = shown;
  return (
    <svg
      className={styles.icon}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      role="img"
      aria-label={name}
      data-tip={name}
      data-testid={expired ? "expired" : undefined}
    >
      {before && <path key={before} className={styles.goes} data-sign={before} d={signs[before].path} />}
      <path key={now} className={before && styles.comes} data-sign={now} d={signs[now].path} />
    </svg>
  );
}
