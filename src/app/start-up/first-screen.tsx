import type { ComponentType } from "react";
import { HomeScreen } from "#features/home/home-screen.tsx";
import { ChooseAccountScreen } from "#features/security/onboarding/choose-account-screen.tsx";
import { EulaScreen } from "#features/security/onboarding/eula-screen.tsx";
import { WelcomeBackScreen } from "#features/security/onboarding/welcome-back-screen.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { type FirstScreenName, firstScreenOf } from "./first-screen.ts";
import { KeysOutOfReach } from "./keys-out-of-reach.tsx";
import { Splash } from "./launch-overlay.tsx";

const screens: Record<FirstScreenName, ComponentType> = {
  splash: Splash,
  home: HomeScreen,
  keysOutOfReach: KeysOutOfReach,
  chooser: ChooseAccountScreen,
  welcomeBack: WelcomeBackScreen,
  terms: EulaScreen,
};

export function FirstScreen() {
  const Screen = screens[useApp(firstScreenOf)];
  return <Screen />;
}
