/*
 * Keeps a count and five running sums instead of the points, so memory stays constant and each
 * result can be asked for between additions. Quotients go through Divide, which turns a zero
 * divisor into 0.
 */
#pragma once

#include <cstdint>

// Collects points and fits a straight line through them by least squares. What too few points leave
// undefined is 0.
class CLinearRegression {
public:
    void Reset() { *this = {}; }
    void Add(double x, double y) {
        ++m_count;
        m_sumX += x;
        m_sumY += y;
        m_sumXY += x * y;
        m_sumXX += x * x;
        m_sumYY += y * y;
    }

    std::int32_t GetCount() const { return m_count; }
    double MeanX() const { return Divide(m_sumX, m_count); }
    double MeanY() const { return Divide(m_sumY, m_count); }
    double VarianceX() const { return Variance(m_sumX, m_sumXX); }
    double VarianceY() const { return Variance(m_sumY, m_sumYY); }
    double Slope() const {
        if (m_count <= 1) return 0;
        // The points (0, 1) and (2, 5) give (10 - 6) / (4 - 2) = 2. If all x are equal, the
        // divisor is 0 and so is the slope.
        return Divide(m_sumXY - m_sumX * m_sumY / m_count, m_sumXX - m_sumX * m_sumX / m_count);
    }
    // Returns slope * VarianceX / VarianceY, by which callers judge the fit.
    double Solve(double& slope, double& intercept) const {
        slope = Slope();
        // Puts the line through the mean point; in that example (6 - 2 * 2) / 2 = 1.
        intercept = Divide(m_sumY - slope * m_sumX, m_count);
        return Divide(slope * VarianceX(), VarianceY());
    }
    // With the intercept fixed, one point is enough: (2, 5) and intercept 1 give (10 - 2) / 4 = 2.
    double SlopeWithIntercept(double intercept) const {
        return Divide(m_sumXY - intercept * m_sumX, m_sumXX);
    }
    double SlopeThroughOrigin() const { return SlopeWithIntercept(0); }

private:
    static double Divide(double dividend, double divisor) { return divisor != 0 ? dividend / divisor : 0; }
    double Variance(double sum, double sumOfSquares) const {
        if (m_count <= 1) return 0;
        const double mean = sum / m_count;
        // The expanded sum of squared deviations, divided by one less than the count as for a
        // sample.
        return (m_count * mean * mean + sumOfSquares - 2 * mean * sum) / (m_count - 1);
    }

    std::int32_t m_count = 0;
    double m_sumX = 0;
    double m_sumY = 0;
    double m_sumXY = 0;
    double m_sumXX = 0;
    double m_sumYY = 0;
};
