/*
 * Shows one request on a page of its own: who asks, when, the whole note, and the two answers in
 * the bottom bar. The answers go through useAnswer as they do on the card, with onPage to say that
 * they are given from a page. Unlike the card, it doesn't cut the note to two lines and offers no
 * block.
 */
import type { PageProps } from "#core/pages.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { AskerAvatar, AskerName, askerLine } from "./asker.tsx";
import styles from "./requests.module.css";
import { useAnswer } from "./use-answer.ts";
import type { VoiceRequest } from "./voice-request.ts";

/** One request in full. */
export function EchoRequestPreviewScreen({ close, request }: { request: VoiceRequest } & PageProps) {
  const here = usePlace();
  const lang = useLang();
  // A request from a mark is decoded without a handle, and then there is no profile button. voice
  // can be undefined even beside a handle, as decoding leaves it so; it only goes along to
  // openProfile as the seed.
  const { handle, voice } = request;
  const { answer, busy } = useAnswer(here, request, { onPage: true });
  const time = useApp(({ clock }) => formatTime(request.at, clock.now(), lang));
  const line = askerLine(request);
  // With nothing left after trimming, the bubble says that there was no message, where the card
  // would just leave the note out.
  const note = request.note.trim();
  const back = <BackButton data-testid="preview-back" onClick={() => close()} />;
  // Each button compares busy with its own answer, so only the one that was pressed shows as busy.
  const foot = (
    <div className={styles.foot} data-testid="preview-bar">
      <VelmuraButton
        label="Reject"
        kind="danger"
        onPressed={() => void answer("reject")}
        busy={busy === "reject"}
        testId="preview-reject"
      />
      <VelmuraButton
        label="Accept"
        onPressed={() => void answer("accept")}
        busy={busy === "accept"}
        testId="preview-accept"
      />
    </div>
  );
  return (
    <PageScaffold appBar={<VelmuraAppBar title="Message request" leading={back} />} bottomBar={foot}>
      <div className={styles.preview} data-testid="request-preview">
        <div className={styles.asker}>
          <AskerAvatar request={request} size={88} />
          <strong className={styles.name} data-testid="preview-name">
            <AskerName request={request} size={20} maxLines={2} />
          </strong>
          {line && (
            <Text verbatim className={styles.handle} data-testid="preview-handle">
              {line}
            </Text>
          )}
          {handle && (
            <VelmuraButton
              label="View Profile"
              icon="person"
              kind="secondary"
              onPressed={() => void here.app.zidure.ways.openProfile(here, handle, { seed: voice })}
              testId="preview-profile"
            />
          )}
        </div>
        <Text verbatim className={styles.time}>
          {time}
        </Text>
        <div className={styles.bubble} data-testid="preview-bubble">
          {note ? (
            <Text verbatim selectable dir="auto" data-testid="preview-note">
              {note}
            </Text>
          ) : (
            <Text as="em">They asked to talk, with no message.</Text>
          )}
        </div>
      </div>
    </PageScaffold>
  );
}
