/*
 * Gathers the exports of all `*.kit.tsx` files when the module loads, and draws each as a titled
 * section. `Kit` holds the chosen theme and mode, which the radio buttons change through
 * callbacks, and `AppTheme` applies both to everything inside. The page stack draws `Exhibits`,
 * which takes no props and reads the filtered list from the module.
 */
import { type ComponentType, useState } from "react";
import { PageStack } from "../over/page-stack.tsx";
import { appThemes } from "../theme/palettes.ts";
import { AppTheme, type ThemeMode } from "../theme/themed.tsx";
import styles from "./kit.module.css";

/** Whatever a file beside an element exports, by its name: `buttons.kit.tsx` shows the buttons. */
const exhibits = import.meta.glob<Record<string, ComponentType>>("../../**/*.kit.tsx", { eager: true });
/** `/kit?only=over,people` shows only the files that have one of these words in their path. */
const only = (new URLSearchParams(location.search).get("only") ?? "").split(",");
/**
 * One matching word is enough, and folder names count too, since the whole path is searched.
 */
const files = Object.entries(exhibits).filter(([path]) => only.some((word) => path.includes(word)));
const modes: ThemeMode[] = ["system", "light", "dark"];

/** All elements of the kit in any theme. They stand in a real application, so dialogs open as they do there. */
export function Kit() {
  const [spec, setSpec] = useState(appThemes[0]);
  const [mode, setMode] = useState<ThemeMode>("system");
  // The radio buttons hand back only a name, so the theme is looked up by it; an unknown name
  // keeps the current one.
  return (
    <AppTheme spec={spec} mode={mode}>
      <div className={styles.kit}>
        <header className={styles.choices}>
          <Choice
            name="theme"
            options={appThemes.map(({ name }) => name)}
            chosen={spec.name}
            choose={(name) => setSpec(appThemes.find((theme) => theme.name === name) ?? spec)}
          />
          <Choice name="mode" options={modes} chosen={mode} choose={setMode} />
        </header>
        <div className={styles.stack}>
          <PageStack layer="main" Screen={Exhibits} />
        </div>
      </div>
    </AppTheme>
  );
}

function Exhibits() {
  // Every export is drawn as a component, so an exhibit file can't export anything else. The path
  // in the key keeps equal names from two files apart.
  const shown = files.flatMap(([path, exports]) =>
    Object.entries(exports).map(([name, Exhibit]) => ({ key: `${path} ${name}`, name, Exhibit })),
  );
  // The heading splits the name at capitals after the first letter: `AccountMenu` becomes "Account
  // menu".
  return (
    <main className={styles.exhibits}>
      {shown.map(({ key, name, Exhibit }) => (
        <section key={key} aria-label={name}>
          <h2>{name.replace(/(?<=.)[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)}</h2>
          <Exhibit />
        </section>
      ))}
    </main>
  );
}

interface ChoiceProps<Option extends string> {
  name: string;
  options: readonly Option[];
  chosen: Option;
  choose: (option: Option) => void;
}

/**
 * The browser groups radio buttons by `name`, so two choices on the page need different ones.
 */
function Choice<Option extends string>({ name, options, chosen, choose }: ChoiceProps<Option>) {
  return (
    <fieldset>
      {options.map((option) => (
        <label key={option}>
          <input
            type="radio"
            name={name}
            value={option}
            checked={option === chosen}
            onChange={() => choose(option)}
          />
          {option}
        </label>
      ))}
    </fieldset>
  );
}
