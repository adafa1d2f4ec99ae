/*
 * Draws a poll in a chat bubble: its title, a row for each option, and the sum of the votes. It
 * keeps no state, but decodes the message text at each render, as the votes are stored there. A
 * click on an option goes to votePoll, and its answer to tellOutcome; a click on a count or on the
 * footer opens the sheet with the voters.
 */
import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { useChatPlace } from "#features/chat/visit-scope.tsx";
import { decodePoll, pollVoters } from "#records/cards/poll.ts";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { Text } from "#ui/text/text.tsx";
import card from "../card.module.css";
import styles from "./poll-card.module.css";
import { showPollVoters, votesLabel } from "./poll-voters-sheet.tsx";

export function PollBody({ conversation, message }: BubbleProps) {
  const here = useChatPlace();
  const lang = useLang();
  const { polls } = here.app.cards;
  const poll = decodePoll(message.text);
  // With a name, the name is the title and the question stands below it. Without one, the question
  // moves up to be the title.
  const { anonymous, name, question } = poll;
  // The index is kept with each row because a vote names its option by place, not by text.
  const rows = pollVoters(poll).map((row, index) => ({ ...row, index }));
  const total = rows.reduce((sum, { count }) => sum + count, 0);
  // This is -1 when the user has no vote, which matches no row, so none is shown as chosen.
  const mine = polls.myPollVote(message);
  // Voting for the option that is already chosen withdraws the vote. votePoll gives a text if it
  // is refused and undefined otherwise.
  const vote = async (index: number) => tellOutcome(here, await polls.votePoll(conversation, message, index));
  return (
    <div className={card.card}>
      <div className={card.head}>
        <Icon name="poll" size={18} />
        <Text verbatim={Boolean(name || question)} dir="auto" className={styles.title}>
          {name || question || "Poll"}
        </Text>
      </div>
      {name && (
        <Text verbatim dir="auto" className={styles.question}>
          {question}
        </Text>
      )}
      {rows.map(({ count, index, option }) => (
        <div key={index} className={styles.option} data-chosen={index === mine}>
          <button
            type="button"
            className={styles.choice}
            aria-pressed={index === mine}
            // The second click of a double click would take the vote back.
            data-once
            onClick={() => attempt(here, () => vote(index))}
          >
            <Icon name={index === mine ? "checkCircle" : "radioButtonUnchecked"} size={16} />
            <Text verbatim dir="auto">
              {option}
            </Text>
          </button>
          <button
            type="button"
            className={styles.count}
            aria-label={lang.tx("{0} for {1}", votesLabel(count, lang), option)}
            onClick={() => showPollVoters(here, { conversation, message }, { focus: index })}
          >
            <Text verbatim>{`${count}`}</Text>
          </button>
        </div>
      ))}
      <button
        type="button"
        className={styles.footer}
        onClick={() => showPollVoters(here, { conversation, message })}
      >
        <Text slots={[total]}>{total === 1 ? "1 vote · View votes" : "{0} votes · View votes"}</Text>{" "}
        {anonymous && (
          <span className={styles.anonymous}>
            <Icon name="visibilityOff" size={12} />
            <Text>Anonymous</Text>
          </span>
        )}
      </button>
    </div>
  );
}
