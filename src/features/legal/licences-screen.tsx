/*
 * Lists the packages that the build has collected, each as a line that unfolds to its licence,
 * below the version of the app itself. The key joins name and version, so a package present in two
 * versions gets two entries. A licence text is shown verbatim, but the sentence that stands in for
 * a missing one is not.
 */
import licences from "virtual:licences";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./licences-screen.module.css";

/** The software of others that Velmura runs with, and the licence of each. */
export function LicencesScreen() {
  // This `version` is the app's. Inside the list below, the same name means the version of the
  // package.
  const { version, number } = useAppState().program.build;
  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="Open-source licenses" />}>
      <div className={styles.page}>
        <Text as="h2" verbatim>
          Velmura
        </Text>
        <Text as="p">{`${version} (build ${number})`}</Text>
        {licences.map(({ name, version, kind, text }) => (
          <details key={`${name} ${version}`}>
            <summary>
              <Text verbatim className={styles.name}>
                {name}
              </Text>
              <Text verbatim className={styles.facts}>{`${version} · ${kind}`}</Text>
              <Icon name="expandMore" size={20} />
            </summary>
            <Text as="p" verbatim={text !== ""} selectable>
              {text || `This package names its license, ${kind}, and comes without the text of it.`}
            </Text>
          </details>
        ))}
      </div>
    </PageScaffold>
  );
}
