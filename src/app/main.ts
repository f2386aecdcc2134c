/*
 * Starts the app; nothing here waits for the promise.
 */
import { startApp } from './start/start-app'

void startApp()
