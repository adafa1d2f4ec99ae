/*
 * Draws a website sign-in message as a card with its buttons. The message's id decides the kind: a
 * request offers "Show code" and "Not me", while a completed sign-in offers "Not me" alone.
 * Whether the buttons appear depends on the website state in the app, looked up by the request's
 * four characters, so an old card loses them by itself.
 */
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./web-signin-card.module.css";
import { isWebRequest } from "./web-signin-message.ts";

interface WebSigninCardProps {
  /** The chat's, since the list may drop this row while one of its sheets is open. */
  here: Place;
  message: Message;
  sid4: string;
}

/** Tells in the official chat of a sign-in on the website, and lets the user go on with it or stop it. */
export function WebSigninCard({ here, message, sid4 }: WebSigninCardProps) {
  const isRequest = isWebRequest(message);
  // The two kinds end at different times, so each asks its own question. A request stops being
  // live once it is used or runs out, and the notice of a completed sign-in stays live until "Not
  // me" has been carried out.
  const live = useApp(({ website }) =>
    isRequest ? website.webSigninLive(sid4) : website.webSigninNotMeLive(sid4),
  );
  // The code sheet is loaded on the first tap, so chats without such cards don't pay for it.
  const show = useAction(async () => (await import("./web-code-sheet.tsx")).showWebSigninCode(here, sid4));
  // `webSignInNotMe` gives undefined when it worked, and `done` holds the words for that case.
  const notMe = useAction(async () => {
    const done = "Done. Every website session has ended, and website sign-in is locked for an hour.";
    tellOutcome(here, await here.app.website.webSignInNotMe(), done);
  });
  // With its buttons gone, a request says that it has ended; a completed sign-in just keeps its
  // text.
  return (
    <div className={styles.card} data-testid={`web-signin-card-${sid4}`}>
      <div className={styles.notice}>
        <Icon name="language" size={16} />
        <Text as="p">{message.text}</Text>
      </div>
      {live && (
        <VelmuraButtonBar>
          {isRequest && (
            <VelmuraButton
              label="Show code"
              icon="visibility"
              onPressed={show.run}
              testId="web-signin-show"
            />
          )}
          <VelmuraButton
            label="Not me"
            kind="secondary"
            busy={notMe.busy}
            onPressed={notMe.run}
            testId="web-signin-not-me"
          />
        </VelmuraButtonBar>
      )}
      {!live && isRequest && (
        <Text as="p" className={styles.ended}>
          This request has ended.
        </Text>
      )}
    </div>
  );
}
