/*
 * Shows who voted for what in a poll, in a sheet of its own. showPollVoters hands the
 * conversation, the message and an optional option to PollVotersBody, which decodes the poll and
 * lists its options with their voters. For an anonymous poll it shows the counts, and a single
 * "Anonymous" line under an option however many votes that has. votesLabel is shared with the
 * poll's card, so both word a count alike.
 */
import type { PageProps } from "#core/pages.ts";
import { useCloseWhenGone } from "#features/media/viewer/use-closing.ts";
import { decodePoll, pollVoters } from "#records/cards/poll.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Lang } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./poll-voters-sheet.module.css";

interface PollVotersProps {
  conversation: Conversation;
  message: Message;
  /** The option that comes first. */
  focus?: number | undefined;
}

export async function showPollVoters(
  here: Place,
  { conversation, message }: Pick<PollVotersProps, "conversation" | "message">,
  { focus }: { focus?: number } = {},
): Promise<void> {
  const poll = { conversation, message, focus };
  await showVelmuraSheet<PollVotersProps>(here, PollVotersBody, poll, { title: "Votes" });
}

/**
 * One vote has a phrase of its own, since the other would give "1 votes". Zero takes the plural:
 * "0 votes".
 */
export function votesLabel(count: number, lang: Lang): string {
  return count === 1 ? lang.tx("1 vote") : lang.tx("{0} votes", count);
}

function PollVotersBody({ conversation, message, focus, close }: PollVotersProps & PageProps<void>) {
  // relayAccountId tells the user's own row from the others: the label of another member is passed
  // as verbatim, the user's own is not.
  const { contacts, relayAccountId } = useAppState();
  const lang = useLang();
  // The sheet gets its close function here so that it doesn't outlive the message or the
  // conversation it shows.
  useCloseWhenGone(conversation, message, close);
  const poll = decodePoll(useApp(() => message.text));
  // The index is noted before sorting, because afterwards the place in the list no longer says
  // which option it is. With a focus of 2 among three options the order becomes 2, 0, 1: the sort
  // is stable, so the others stay as they were. Without a focus all compare as equal and nothing
  // moves.
  const rows = pollVoters(poll)
    .map((row, index) => ({ ...row, index }))
    .sort((a, b) => Number(b.index === focus) - Number(a.index === focus));
  return (
    <div className={styles.list} data-testid="poll-voters">
      {poll.anonymous && (
        <p className={styles.quiet}>
          <Icon name="visibilityOff" size={16} />
          <Text>Anonymous votes · nobody can see who voted</Text>
        </p>
      )}
      {rows.map(({ count, index, option, voters }) => (
        <div key={index} className={styles.option}>
          <h3>
            <Text verbatim dir="auto">
              {option}
            </Text>{" "}
            <Text verbatim className={styles.count}>
              {votesLabel(count, lang)}
            </Text>
          </h3>
          {count === 0 && (
            <Text as="p" className={styles.quiet}>
              No votes yet
            </Text>
          )}
          {count > 0 && poll.anonymous && (
            <p className={styles.voter} data-testid={`poll-anon-${index}`}>
              <Icon name="personOff" size={18} />
              <Text>Anonymous</Text>
            </p>
          )}
          {voters.map((voter) => (
            <p key={voter} className={styles.voter} data-testid={`poll-voter-${index}-${voter}`}>
              <Icon name="person" size={18} />
              <Text verbatim={voter !== relayAccountId}>{contacts.groupSenderLabel(voter)}</Text>
            </p>
          ))}
        </div>
      ))}
    </div>
  );
}
