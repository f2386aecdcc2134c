/// <reference types="vite/client" />

interface ImportMetaEnv {
  readonly VITE_WEB_HOST: string
  readonly VITE_SERVICE_HOTLINE: string
  readonly VITE_APP_STORE_URL: string
  readonly VITE_CRASH_REPORT_DSN: string
  readonly VITE_TRANSLATION_URL: string
  readonly VITE_PUSH_APP_KEY: string
}

/** Name, identifier, version and build number of this build. */
declare const __APP_INFO__: { name: string; id: string; version: string; build: string }
