/*
 * Runs knownChoices and storeChoices without any interface and looks at what reached the shell:
 * the calls on each channel and the settings left behind. A test can replace a channel's answer,
 * or make it throw, before it starts.
 */
import { beforeEach, expect, test } from 'vitest'
import { shell } from '../shell/testing'
import { useConfigStore } from '../state/config'
import { knownChoices, storeChoices, UNTOUCHED } from './use-onboarding'

beforeEach(() => shell.reset())

/**
 * Reads the first argument of the first bulk call, so it fails outright when no such call was
 * made.
 */
const flags = () => shell.called('flags:set-bulk')[0]![0] as { key: string; enabled: boolean }[]

test('a shop that only pressed "continue" gets every module switched off', async () => {
  await storeChoices(UNTOUCHED)
  expect(shell.called('fiscal:profile:update')).toEqual([
    [{ country: 'IT', currency: 'EUR', fiscal_required: true }],
  ])
  expect(shell.settings).toEqual({ business_type: 'restaurant', onboarding_completed: '1' })
  // Without this an empty list would pass the next check as well.
  expect(flags().length).toBeGreaterThan(20)
  expect(flags().filter(({ enabled }) => enabled)).toEqual([])
})

test('a till that was reset in Belgium stays Belgian when nobody says otherwise', async () => {
  shell.answers['fiscal:profile:get'] = () => ({ country: 'BE', fiscalRequired: false })
  await storeChoices(await knownChoices())
  expect(shell.called('fiscal:profile:update')).toEqual([
    [{ country: 'BE', currency: 'EUR', fiscal_required: false }],
  ])
})

test('a set-up that broke off is not done', async () => {
  // The store is shared by the tests here, so the flag is put back before the run that must leave
  // it alone.
  useConfigStore.setState({ onboardingCompleted: false })
  shell.answers['flags:set-bulk'] = () => {
    throw new Error('locked')
  }
  const choices = { ...UNTOUCHED, modules: new Set(['module.kitchen']), vat: 'BE 0123' }
  await expect(storeChoices(choices)).rejects.toThrow('locked')
  expect([shell.settings.onboarding_completed, useConfigStore.getState().onboardingCompleted]).toEqual([
    undefined,
    false,
  ])
})
