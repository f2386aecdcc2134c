export interface OnboardingPage {
  title: string
  description: string
  picture: string
}

/** What the app presents on its first start and after an upgrade; the texts are translation keys. */
export const onboardingPages: OnboardingPage[] = [1, 2, 3, 4].map((number) => ({
  title: `start.onboarding_${number}_title`,
  description: `start.onboarding_${number}_text`,
  picture: `splash-0${number}`,
}))
