/*
 * Lets the user give one to five stars and an optional text, and then thanks them. Rating, text,
 * error and outcome live in the screen's own state, so closing the page loses an unsent review.
 * Submitting hands rating and text to `help.posts.submitReview`, which returns a sentence on
 * failure and nothing on success. That result alone decides between the form with an error and the
 * card of thanks.
 */
import { useId, useState } from "react";
import { websiteOf } from "#build";
import type { PageProps } from "#core/pages.ts";
import { mostInPost } from "#records/board.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { BoardPage, CountedField, Labelled, SendRow, SentCard } from "./board-form.tsx";
import styles from "./review-screen.module.css";

/**
 * The first part of both introductions; what follows it depends on who can read the review.
 */
const unnamed =
  "No account or :Handle is saved with your review; a written one is first checked with a one-time pass from your account.";
/**
 * Used twice, as the visible label and as the name of the radio group for screen readers, so both
 * stay alike.
 */
const question = "How would you rate Velmura?";

export function ReviewScreen({ close }: PageProps) {
  const { board, help, program } = useAppState();
  // A build without a website gets wordings that promise no publication.
  const isPublished = websiteOf(program.build) !== undefined;
  // Zero means that no star is chosen yet. Submit can still be pressed then, and `submitReview`
  // answers with the sentence that asks for a rating.
  const [rating, setRating] = useState(0);
  const [text, setText] = useState("");
  const [error, setError] = useState<Words>();
  const [done, setDone] = useState(false);
  // Clears the old error first, so that it doesn't stand there during a new try. Text and stars
  // stay after a failure, and sending the same review again lets the board recognise it.
  const send = useAction(async () => {
    setError(undefined);
    const failure = await help.posts.submitReview(rating, text);
    setError(failure);
    setDone(!failure);
  });

  // A new choice also removes the error, which may have been about the missing rating. The caller
  // skips this while a review is being sent, so the stars keep showing what was submitted.
  function rate(stars: number): void {
    setRating(stars);
    setError(undefined);
  }

  return (
    <BoardPage
      title="Velmura - Review & feedback"
      intro={
        isPublished
          ? [`${unnamed} Published on {0}, not the app/Play Store.`, board.host]
          : `${unnamed} Whoever runs your relay can read it.`
      }
    >
      {done ? (
        <>
          <SentCard title="Thank you.">
            <Text as="p" className={styles.note} slots={[board.host]}>
              {isPublished
                ? "Your rating is in — it'll show up on {0} alongside everyone else's."
                : "Your rating is in."}
            </Text>
          </SentCard>
          <VelmuraButtonBar fullWidth>
            <VelmuraButton label="Done" onPressed={() => close()} />
          </VelmuraButtonBar>
        </>
      ) : (
        <>
          <Labelled label={question}>
            <Stars rating={rating} onChange={(stars) => send.busy || rate(stars)} />
          </Labelled>
          <CountedField
            name="Your review (optional)"
            hint="What do you like — or want changed?"
            value={text}
            onChange={setText}
            minLines={3}
            maxLines={6}
            maxLength={mostInPost.feedback}
            readOnly={send.busy}
          />
          <SendRow label="Submit" error={error} send={send} />
        </>
      )}
    </BoardPage>
  );
}

/**
 * `rating` runs from 0 to 5. At 3, the first three stars are filled, but only the third radio
 * button is checked.
 */
interface StarsProps {
  rating: number;
  onChange: (rating: number) => void;
}

/** Radio buttons lie unseen above the stars, so that the arrow keys work and screen readers know them. */
function Stars({ rating, onChange }: StarsProps) {
  const lang = useLang();
  // Radio buttons with the same name form one group, in which the arrow keys move. A generated
  // name keeps this group apart from others on the page.
  const name = useId();
  return (
    <div className={styles.stars} role="radiogroup" aria-label={lang.tx(question)}>
      {[1, 2, 3, 4, 5].map((stars) => (
        <span key={stars} className={styles.star} data-filled={rating >= stars}>
          <Icon name={rating >= stars ? "star" : "starOutline"} size={32} />
          <input
            type="radio"
            name={name}
            aria-label={lang.plural(stars, "1 star", `${stars} stars`)}
            checked={rating === stars}
            onChange={() => onChange(stars)}
          />
        </span>
      ))}
    </div>
  );
}
