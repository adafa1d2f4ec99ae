import { Text } from "#ui/text/text.tsx";
import type { ReleaseNotes } from "./manifest.ts";
import styles from "./release-notes-card.module.css";

/** Title and lines are the publisher's words, and aren't translated. */
export function ReleaseNotesCard({ notes: { build, title, lines } }: { notes: ReleaseNotes }) {
  return (
    <section className={styles.card} data-testid="update-release-notes">
      <Text as="h2">{`What's new in build ${build}`}</Text>
      {title && (
        <Text as="h3" verbatim>
          {title}
        </Text>
      )}
      <ul>
        {lines.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines may be alike, and never move
          <Text key={index} as="li" verbatim>
            {line}
          </Text>
        ))}
      </ul>
    </section>
  );
}
