/*
 * Draws a message that holds links as a card with a title, a thumbnail and the first few
 * addresses. The addresses are extracted from the text, and title and picture come from the stored
 * preview where there is one. For the user's own messages without a preview, the card can offer to
 * build one. The tap targets share one helper, so the cover and the single links open in the same
 * way.
 */
import { useMemo } from "react";
import { openExternalLink } from "#features/chat/bubble/text/open-link.ts";
import { Links } from "#net/links/links.ts";
import { shownName } from "#records/shown-name.ts";
import { useApp } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { CardTint } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import { tell } from "../saving/media-actions.ts";
import styles from "./item-views.module.css";
import type { ItemViewProps } from "./item-views.tsx";

/**
 * With five links, three are listed and the last line reads "+2 more".
 */
const mostShown = 3;

/** A message with links. A tap beside them opens the first. */
export function LinkRow({ convo, message, tabIndex }: ItemViewProps) {
  const here = usePlace();
  const lang = useLang();
  const { id, linkPreview, mine, text, ts, viewOnce } = message;
  const { build } = here.app.program;
  // Extracting the addresses is repeated only when the text or the build changes, and not on each
  // render.
  const urls = useMemo(() => new Links(build).allUrls(text), [build, text]);
  const { colour, mayFetch, sender } = useApp(({ cardPrefs, clock, contacts, quiet, settings }) => ({
    colour: cardPrefs.colour("links"),
    mayFetch: settings.linkPreviews && !quiet.decoyActive,
    sender: lang.tx(
      mine ? "Sent to {0} · {1}" : "From {0} · {1}",
      shownName(contacts.contactDisplay(convo.contact)),
      formatTime(ts, clock.now(), lang),
    ),
  }));
  const buildPreview = useAction(async () => {
    const { conversations, linkCards } = here.app;
    // The chat may have loaded the message since the row was drawn.
    const loaded = conversations.asItStands(convo, message);
    // A falsy result is the failure signal, and it is reported to the user as an error.
    if (!(await linkCards.buildCardForSent(convo, loaded ?? message)))
      tell(here, "No preview could be built for this link.", "error");
  });
  const [main] = urls;
  // This return has to stay below the hooks, since React needs the same hooks to run on every
  // render. Past it, `main` is known to be a string.
  if (!main) return null;

  const title = linkPreview?.title.trim() || new URL(main).hostname.replace(/^www\./, "");
  // Used twice: when the preview has no image, and when its bytes can't be shown.
  const placeholder = (
    <span className={styles.glyph} data-testid="link-thumb-placeholder">
      <GradientIcon name="link" size={22} />
    </span>
  );
  // Props for any button that opens an address. The message goes along with the address to the
  // opener.
  const opens = (url: string) => ({
    tabIndex,
    "data-once": true,
    onClick: () => openExternalLink(here, url, message),
  });
  // The build button needs four things at once: the message is the user's own, has no preview yet,
  // isn't view-once, and fetching is allowed. While busy it is marked with `aria-disabled`, which
  // leaves it focusable where `disabled` would not.
  return (
    <CardTint tint={colour}>
      <SurfaceCard inset={0} color={colour} testId={`link-${id}`}>
        <div className={styles.card} data-tinted={colour !== undefined}>
          <button type="button" className={styles.cover} aria-label={title} {...opens(main)} />
          <span className={styles.thumb}>
            {linkPreview?.image ? (
              <BytesPicture
                bytes={linkPreview.image}
                fit="cover"
                broken={placeholder}
                testId={`link-thumb-${id}`}
              />
            ) : (
              placeholder
            )}
          </span>
          <span className={styles.words}>
            <Text verbatim maxLines={1} className={styles.title}>
              {title}
            </Text>
            {urls.slice(0, mostShown).map((url) => (
              <button key={url} type="button" className={styles.link} {...opens(url)}>
                <Text verbatim maxLines={1}>
                  {url.replace(/^https?:\/\//, "")}
                </Text>
              </button>
            ))}
            {urls.length > mostShown && (
              <Text className={styles.subtitle} slots={[urls.length - mostShown]}>
                {"+{0} more"}
              </Text>
            )}
            <Text verbatim maxLines={1} className={styles.subtitle}>
              {sender}
            </Text>
            {mine && !linkPreview && !viewOnce && mayFetch && (
              <button
                type="button"
                className={styles.build}
                aria-disabled={buildPreview.busy}
                data-testid={`link-build-${id}`}
                tabIndex={tabIndex}
                onClick={() => buildPreview.run()}
              >
                <Text>Build preview</Text>
              </button>
            )}
          </span>
        </div>
      </SurfaceCard>
    </CardTint>
  );
}
