/*
 * Draws the card of an introduced person, with the one action that fits how the reader stands to
 * them: a remark when it is the reader, a way into an existing chat, or a way to connect. The text
 * is decoded at each draw, and one that can't be decoded still gets a head but no action.
 * Connecting adds the contact first and opens the chat afterwards.
 */
import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { useChatPlace } from "#features/chat/visit-scope.tsx";
import { type ContactCard, decodeContactCard } from "#records/cards/contact-card.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import card from "../card.module.css";
import { CardButton } from "../card-button.tsx";

/** Somebody whom the writer introduces. */
export function ContactBody({ message }: BubbleProps) {
  const shared = decodeContactCard(message.text);
  // The empty defaults let the head be drawn without a decoded card. A long account is cut to
  // eight characters, so 11111111-2222-3333 shows as 11111111….
  const { account = "", label = "" } = shared ?? {};
  return (
    <div className={card.card}>
      <div className={card.head}>
        <Icon name="accountCircle" size={30} />
        <span className={card.lines}>
          <Text verbatim={label !== ""} maxLines={1} className={card.title}>
            {label || "Velmura :Handle"}
          </Text>
          <Text verbatim className={card.muted}>
            {account.length > 8 ? `${account.slice(0, 8)}…` : account}
          </Text>
        </span>
      </div>
      {shared && <Action {...shared} />}
    </div>
  );
}

function Action(shared: ContactCard) {
  const here = useChatPlace();
  // Read from the app's state, so the button turns from "Connect" into "Open chat" once the
  // account has a conversation.
  const { chat, isOwn } = useApp(({ conversations, relayAccountId }) => ({
    chat: conversations.byAccount(shared.account),
    isOwn: shared.account === relayAccountId,
  }));
  if (isOwn) return <Text className={card.muted}>This is you</Text>;
  if (chat) return <CardButton label="Open chat" onTap={() => here.app.home.openAbove(chat)} />;
  return <CardButton label="Connect" onTap={() => connect(here, shared)} />;
}

/** Opens the new chat, or the hello to which the notice asks would go to whoever reads this one. */
async function connect(here: Place, { account, label }: ContactCard): Promise<void> {
  const { contacts, conversations, home } = here.app;
  // Taken before the wait and asked after it: if the user has gone elsewhere in the meantime, the
  // new chat doesn't open over what they do now.
  const isAwaited = home.watchUser();
  // The label is what the writer calls them, or else the beginning of their account. Neither hides what they call themselves.
  const handle = label === account.slice(0, 6) ? undefined : label;
  // For an account that begins with 11111111, the label "111111" is dropped, while "anna" is
  // passed on. An undefined problem means that it worked, and only then is the chat looked up.
  const problem = await contacts.addContactFromInvite({ accountId: account, handle });
  const chat = problem === undefined ? conversations.byAccount(account) : undefined;
  tellOutcome(here, problem, "Added — say hello to connect.");
  if (chat && isAwaited()) home.openAbove(chat);
}
