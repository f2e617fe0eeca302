/*
 * Registers one test that leaves its whole course to walkNewUsersRoad.
 */
import { test } from 'node:test';
import { walkNewUsersRoad } from '../support/road.ts';

test('a new user adds a model, gets an answer, and finds everything again after a restart', () => walkNewUsersRoad());
