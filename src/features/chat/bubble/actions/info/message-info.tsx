/*
 * Decides which of two views tells how far a message has come. A message of the user's in a group
 * gets a page that lists the members, and any other gets a sheet with the times from stationsOf.
 */
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Target } from "../../bubble-props.ts";
import { infoTime, stationsOf } from "./info-times.ts";
import styles from "./message-info.module.css";

/**
 * The page's module is imported on demand. The string must match the name of its export.
 */
const GroupMessageInfoScreen = lazyView(
  () => import("./group-message-info-screen.tsx"),
  "GroupMessageInfoScreen",
);

/** Tells how far a message has come. */
export function showMessageInfo(here: Place, { conversation, message }: Target): void {
  // Both conditions must hold, so a message that someone else wrote in a group gets the sheet too.
  if (conversation.group && message.mine)
    here.app.pages.open(GroupMessageInfoScreen, { conversation, message }, { layer: here.layer });
  else showVelmuraModal(here, MessageInfoSheet, { message });
}

function MessageInfoSheet({ message }: { message: Message }) {
  const lang = useLang();
  const { connection } = useAppState();
  // Draws the sheet again when the message's revision changes, so that a receipt arriving
  // meanwhile fills in its time.
  useApp(() => message.rev);
  return (
    <div className={styles.sheet}>
      <div className={styles.heading}>
        <GradientIcon name="infoOutlined" size={22} />
        <Text as="h2">Message info</Text>
      </div>
      <dl className={styles.times}>
        {stationsOf(message, connection).map(([label, time]) => (
          <div key={label}>
            <Text as="dt">{label}</Text>
            <Text as="dd" verbatim data-known={Boolean(time)}>
              {infoTime(time, lang)}
            </Text>
          </div>
        ))}
      </dl>
    </div>
  );
}
