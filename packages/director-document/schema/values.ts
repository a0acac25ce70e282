/*
 * Holds the small value schemas, with their ranges and lengths, that the other schemas are built
 * from, and a test for duplicates.
 */
import { z } from 'zod'

export const coordinateSchema = z.number().min(-10000).max(10000)
export const vectorSchema = z.strictObject({ x: coordinateSchema, y: coordinateSchema, z: coordinateSchema })
export const colorSchema = z.string().regex(/^#[0-9a-fA-F]{6}$/)
export const shareSchema = z.number().min(0).max(1)
/** Seconds within a plan. */
export const timeSchema = z.number().min(0).max(300)
export const textSchema = (longest: number) => z.string().min(1).max(longest)
/**
 * Trimming comes before measuring, so a text of spaces fails, and the parsed value is the trimmed
 * one.
 */
export const trimmedSchema = (longest: number) => z.string().trim().min(1).max(longest)

export const areDistinct = (values: unknown[]) => new Set(values).size === values.length
