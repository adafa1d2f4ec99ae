/*
 * Lists the pings that pass the section's filters, in groups under headings, or says why there are
 * none. Filtering and grouping are done by `pingsShown` and `pingGroups`; this code draws their
 * result. A tap on a card opens the detail sheet, which calls back into `openMessage` when the
 * user wants to see the message. The clock is read once for the whole list and handed down.
 */
import screen from "#features/media/data/data-hub.module.css";
import type { Ping } from "#records/cards/ping.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { CardTint } from "#ui/theme/themed.tsx";
import { pingGroups, pingsShown } from "./listing.ts";
import { PingCard } from "./ping-card.tsx";
import { showPingDetail } from "./ping-detail.tsx";
import styles from "./pings-view.module.css";
import { pingPeriodLabel } from "./time-texts.ts";
import { useChatOf } from "./use-chat-of.ts";
import { useNow } from "./use-now.ts";
import type { PingsSection } from "./use-pings-section.ts";

/** The Pings section of the Data tab. */
export function PingsView({ section }: { section: PingsSection }) {
  // `shown` can be empty while `section.all` isn't, hence the two texts for an empty list. The
  // line of handles stays above either, so that narrowing can still be undone.
  const shown = pingsShown(section.all, section);
  return (
    <>
      {section.handles.size > 0 && <HandlesLine section={section} />}
      {shown.length > 0 ? (
        <Groups section={section} shown={shown} />
      ) : (
        <div className={screen.empty}>
          <IconOrb name="notificationsActive" size={64} />
          <Text>
            {section.all.length > 0
              ? "No Pings here."
              : "No Pings yet.\nLong-press a message and choose Ping to be reminded to act on it."}
          </Text>
        </div>
      )}
    </>
  );
}

function Groups({ section: { grouping, highlightId }, shown }: { section: PingsSection; shown: Ping[] }) {
  const here = usePlace();
  const lang = useLang();
  // One value for headings and cards, so they can't disagree about what is overdue or which day it
  // is.
  const now = useNow();
  const tint = useApp(({ cardPrefs }) => cardPrefs.colour("pings"));

  function openMessage({ conversationId, messageId }: Ping): void {
    // Looked up at the time of the tap, because a ping may still be listed when its chat can't be
    // found. The user is then told so instead of nothing happening.
    const chat = here.app.conversations.byId(conversationId);
    if (chat) here.app.home.openPane(chat, { jumpToId: messageId });
    else
      showVelmuraSnack(
        here,
        ["That chat is no longer on this {0}.", lang.tx(here.app.program.platform.device.word)],
        { kind: "info" },
      );
  }

  // `data-scrolls` is what a highlighted card searches for to scroll itself into sight. When
  // grouping by handle, a group's key is the id of a chat; otherwise the heading is worded from
  // the moment of the group's first ping, so a group must hold at least one.
  return (
    <div className={styles.groups} data-scrolls data-testid="ping-groups">
      {[...pingGroups(shown, grouping)].map(([key, pings]) => (
        <section key={key}>
          <h2 className={styles.heading} data-testid={`ping-heading-${key}`}>
            {grouping === "handle" ? (
              <ChatHeading id={key} />
            ) : (
              <Text verbatim maxLines={1}>
                {pingPeriodLabel(grouping, pings[0].at, now, lang)}
              </Text>
            )}
            <span className={styles.count}>{pings.length}</span>
          </h2>
          {pings.map((ping) => (
            <CardTint key={ping.id} tint={tint}>
              <PingCard
                now={now}
                ping={ping}
                highlighted={ping.id === highlightId}
                onTap={() => attempt(here, () => showPingDetail(here, ping, openMessage))}
              />
            </CardTint>
          ))}
        </section>
      ))}
    </div>
  );
}

/**
 * A component of its own because it calls a hook, which mustn't be called in a loop or under a
 * condition.
 */
function ChatHeading({ id }: { id: string }) {
  const found = useChatOf(id);
  if (!found) return <Text maxLines={1}>A chat no longer here</Text>;
  return (
    <>
      <Avatar of={found.chat} size={22} />
      <Text verbatim maxLines={1}>
        {found.name}
      </Text>
    </>
  );
}

function HandlesLine({ section: { choose, handles } }: { section: PingsSection }) {
  // Handles whose chat isn't found drop out: of three picked with one missing, two names are left.
  // When none is left the text is empty, and the line falls back to its general wording.
  const names = useApp(({ contacts, conversations }) =>
    [...handles]
      .flatMap((id) => conversations.byId(id) ?? [])
      .map(({ contact }) => contacts.contactDisplay(contact))
      .join(", "),
  );
  return (
    <div className={styles.handles} data-testid="ping-handles-line">
      <Icon name="alternateEmail" size={16} />
      <Text
        {...worded(names ? ["Pings from {0}", names] : "Pings from the picked :Handles")}
        maxLines={1}
        className={styles.from}
      />
      <TextButton
        label="Show all"
        onPressed={() => choose({ handles: new Set() })}
        testId="ping-handles-clear"
      />
    </div>
  );
}
